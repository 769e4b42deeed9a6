/*
 * Checks two pure functions with tables: the message shown after an export, and the reason why
 * sync is unavailable.
 */
import { expect, test } from 'vitest'
import type { DayKey } from '#shared/day-key.ts'
import { syncUnavailableReason } from './availability.tsx'
import { describeExport } from './data-section.tsx'

/**
 * The days are all the same, since only their number matters to the messages.
 */
const createDays = (count: number): DayKey[] => Array.from({ length: count }, () => '2025-01-01')

// With nothing exported, unreadable entries turn the message into a failure. Otherwise they take
// priority over missing images: the row with 1 unreadable entry and 3 missing images mentions only
// the entry.
test.each([
  [0, 0, 0, 'There are no saved journal entries on this device to export yet.'],
  [0, 2, 0, "Orvale couldn't create an archive because 2 entries were unreadable."],
  [1, 0, 0, 'Saved j.zip with 1 entry.'],
  [9, 1, 3, 'Saved j.zip with 9 entries. Skipped 1 unreadable entry.'],
  [9, 0, 1, 'Saved j.zip. 1 unavailable image was replaced with a marker.'],
])(
  'describes an export of %i entries, with %i unreadable entries and %i missing images: %s',
  (exportedCount, skippedCount, missingImageCount, message) => {
    const result = describeExport({
      canceled: false,
      archivePath: '/j.zip',
      fileName: 'j.zip',
      exportedCount,
      skippedDates: createDays(skippedCount),
      missingAttachmentIds: createDays(missingImageCount),
    })
    expect(result.message).toBe(message)
  },
)

// A working sync wins even over the reason "offline". Sync that is off with the reason "ok" is
// merely paused, so it gives null too.
test.each([
  [true, 'offline', null],
  [false, 'ok', null],
  [false, 'offline', 'offline'],
  [false, 'supabase_unavailable', 'server_unavailable'],
] as const)(
  'with canUseSync %s and the availability reason "%s", sync is unavailable because of: %s',
  (canUseSync, availabilityReason, reason) => {
    // Only `canUseSync` varies, because the function reads no other capability.
    const capabilities = { canUseAuth: true, canUseOnboarding: true, canUseSync, canUseAI: true }
    expect(syncUnavailableReason({ capabilities, availabilityReason })).toBe(reason)
  },
)
