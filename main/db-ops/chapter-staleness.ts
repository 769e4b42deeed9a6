import { createEvent } from '#services/in-process-event.ts'
import type { DayKey } from '#shared/day-key.ts'
import { isCompletedMonth } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'

const workAvailable = createEvent<SynthesisPeriod[]>('synthesis-work-available')

/** Adds a listener that is called with the months whose chapters may have to be written or updated. */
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
  return markChaptersStale(days, new Date(now), { mustSync: true })
}

function markChaptersStale(days: DayKey[], now: Date, { mustSync }: { mustSync: boolean }): SynthesisPeriod[] {
  const completedMonths = getSynthesisRefsForEntryDates(days, now)
  const markAsChanged = mustSync ? ", updated_at = @now, sync_status = 'dirty'" : ''
  const updateChapters = getDatabase()
    .prepare<[object], string>(`
      update syntheses set is_stale = 1${markAsChanged}
      where period_kind = 'month' and period_key = @key and is_stale = 0 and deleted_at is null
      returning id`)
    .pluck()
  for (const { key } of completedMonths) {
    const changedIds = updateChapters.all({ key, now: now.toISOString() })
    for (const id of changedIds) writeSynthesisChangeLog(id)
  }
  return completedMonths
}

/** Returns the completed months to which these days belong. Only such months can have a chapter. */
function getSynthesisRefsForEntryDates(days: DayKey[], now: Date): SynthesisPeriod[] {
  const monthKeys = days.map((day) => day.slice(0, 'YYYY-MM'.length))
  return toMonthPeriods(monthKeys.filter((key) => isCompletedMonth(key, now)))
}

/**
 * Adds a chapter to the change log. Call this after each write to `syntheses`, because this table has no triggers that
 * do it.
 */
export function writeSynthesisChangeLog(id: string): void {
  getDatabase()
    .prepare(`insert into change_logs (table_name, entity_id, action) values ('syntheses', ?, 'upsert')`)
    .run(id)
}

/**
 * Marks the chapters of pulled days as stale, but leaves their `sync_status` as it is. The device that changed the days
 * also marks the chapter, and may already have written a new one. If the mark on this device counted as a change, it
 * could replace that new chapter.
 */
export function markSynthesesStaleOnThisDevice(days: DayKey[]): SynthesisPeriod[] {
  return markChaptersStale(days, new Date(), { mustSync: false })
}

function toMonthPeriods(monthKeys: string[]): SynthesisPeriod[] {
  const uniqueKeys = [...new Set(monthKeys)]
  return uniqueKeys.map((key) => ({ kind: 'month', key }))
}
