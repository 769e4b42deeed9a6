import { createEvent } from '#services/in-process-event.ts'
import type { DayKey } from '#shared/day-key.ts'
import { isCompletedMonth } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'

const workAvailable = createEvent<SynthesisPeriod[]>('synthesis-work-available')

/** Listeners are called with the months whose chapters may have to be written or updated. */
export const onSynthesisWorkAvailable = workAvailable.on

export function notifySynthesisWorkAvailable(periods: SynthesisPeriod[]): void {
  workAvailable.emit(toMonthPeriods(periods.map(({ key }) => key)))
}

/**
 * Marks the chapters of these days as stale. Returns all completed months to which the days belong, even those without
 * a chapter. Call this inside the transaction that changes the days, and pass the result to `notifyLocalWrite` after
 * the commit.
 */
export function markSynthesesStaleForEntryDatesInTransaction(days: DayKey[], now: string): SynthesisPeriod[] {
  return markChaptersStale(days, new Date(now), "is_stale = 1, updated_at = @now, sync_status = 'dirty'")
}

function markChaptersStale(days: DayKey[], now: Date, change: string): SynthesisPeriod[] {
  const completedMonths = toMonthPeriods(days.map((day) => day.slice(0, 7)).filter((key) => isCompletedMonth(key, now)))
  const updateChapters = getDatabase()
    .prepare<[object], string>(`
      update syntheses set ${change}
      where period_kind = 'month' and period_key = @key and is_stale = 0 and deleted_at is null
      returning id`)
    .pluck()
  for (const { key } of completedMonths) {
    for (const id of updateChapters.all({ key, now: now.toISOString() })) writeSynthesisChangeLog(id)
  }
  return completedMonths
}

/**
 * Adds a chapter to the change feed. Call this after each write to `syntheses`, because that table has no triggers for
 * it.
 */
export function writeSynthesisChangeLog(id: string): void {
  getDatabase()
    .prepare(`insert into change_logs (table_name, entity_id, action) values ('syntheses', ?, 'upsert')`)
    .run(id)
}

/**
 * Marks the chapters of pulled days as stale, but leaves their `sync_status` as it is. The device that changed the days
 * also marks the chapter, and may already have written a new one. If the mark on this device counted as a change, it
 * could win against the new chapter.
 */
export function markSynthesesStaleByPullInTransaction(days: DayKey[]): SynthesisPeriod[] {
  return markChaptersStale(days, new Date(), 'is_stale = 1')
}

const toMonthPeriods = (keys: string[]): SynthesisPeriod[] => [...new Set(keys)].map((key) => ({ kind: 'month', key }))
