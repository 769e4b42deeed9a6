import { createEvent } from '#services/in-process-event.ts'
import type { DayKey } from '#shared/day-key.ts'
import { isCompletedMonth } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'

const workAvailable = createEvent<SynthesisPeriod[]>('synthesis-work-available')

/** The chapter writer hears here which months have new material. */
export const onSynthesisWorkAvailable = workAvailable.on

export function notifySynthesisWorkAvailable(periods: SynthesisPeriod[]): void {
  workAvailable.emit(months(periods.map(({ key }) => key)))
}

/**
 * Marks the chapters of these days as written from what has changed since. Runs inside the caller's transaction, and
 * answers all the completed months concerned, with a chapter or not: after the commit they go to
 * `notifySynthesisWorkAvailable`.
 */
export function markSynthesesStaleForEntryDatesInTransaction(days: DayKey[], now: string): SynthesisPeriod[] {
  return markStale(days, new Date(now), "is_stale = 1, updated_at = @now, sync_status = 'dirty'")
}

function markStale(days: DayKey[], now: Date, change: string): SynthesisPeriod[] {
  const completed = months(days.map((day) => day.slice(0, 7)).filter((key) => isCompletedMonth(key, now)))
  const mark = getDatabase()
    .prepare<[object], string>(`
      update syntheses set ${change}
      where period_kind = 'month' and period_key = @key and is_stale = 0 and deleted_at is null
      returning id`)
    .pluck()
  for (const { key } of completed) {
    for (const id of mark.all({ key, now: now.toISOString() })) writeSynthesisChangeLog(id)
  }
  return completed
}

/** No trigger watches chapters, so whoever writes one tells the change feed. */
export function writeSynthesisChangeLog(id: string): void {
  getDatabase()
    .prepare(`insert into change_logs (table_name, entity_id, action) values ('syntheses', ?, 'upsert')`)
    .run(id)
}

/**
 * The same for days that sync has brought. Whoever changed them sends a mark of his own, perhaps with a newer chapter, so
 * this one stays here: a chapter that counted as changed would beat the one that arrives a moment later.
 */
export function markSynthesesStaleByPullInTransaction(days: DayKey[]): SynthesisPeriod[] {
  return markStale(days, new Date(), 'is_stale = 1')
}

const months = (keys: string[]): SynthesisPeriod[] => [...new Set(keys)].map((key) => ({ kind: 'month', key }))
