/**
 * Remembers the months whose chapters couldn't be written, because the AI gave no usable text or its service failed.
 * This has paused all AI work. These chapters are tried again, but can't pause the AI a second time. Otherwise, a month
 * that a model always refuses would delay the analysis of new days again and again.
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

export function isRefusedMonth(month: MonthKey): boolean {
  return getDatabase().prepare('select 1 from refused_months where month_key = ?').get(month) !== undefined
}
