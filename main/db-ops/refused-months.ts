/**
 * Months that have paused all AI, since the model gave no usable answer for any of them or the service failed. They are tried
 * again, but pause nothing any more: a model may refuse what somebody went through for ever, and their new days would wait each
 * time.
 */

import type { MonthKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'

export function rememberRefusedMonths(months: MonthKey[]): void {
  getDatabase()
    .prepare('insert or ignore into refused_months select value from json_each(?)')
    .run(JSON.stringify(months))
}

/** Its chapter is written after all, so it was an outage, or another model has told it. */
export function forgetRefusedMonth(month: MonthKey): void {
  getDatabase().prepare('delete from refused_months where month_key = ?').run(month)
}

export function hasPausedBefore(month: MonthKey): boolean {
  return getDatabase().prepare('select 1 from refused_months where month_key = ?').get(month) !== undefined
}
