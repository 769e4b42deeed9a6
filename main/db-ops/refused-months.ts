/**
 * Remembers the months that have paused all AI work, because the AI gave no usable chapter for them or the service
 * failed. Their chapters are tried again, but can't pause the AI a second time. A model may always refuse to write
 * about what happened in a month, and the analysis of new days would have to wait each time.
 */

import type { MonthKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'

export function rememberRefusedMonths(months: MonthKey[]): void {
  getDatabase()
    .prepare('insert or ignore into refused_months select value from json_each(?)')
    .run(JSON.stringify(months))
}

/**
 * Call this when the chapter of the month has been written. Either the service works again, or another model has
 * accepted the month.
 */
export function forgetRefusedMonth(month: MonthKey): void {
  getDatabase().prepare('delete from refused_months where month_key = ?').run(month)
}

export function hasPausedBefore(month: MonthKey): boolean {
  return getDatabase().prepare('select 1 from refused_months where month_key = ?').get(month) !== undefined
}
