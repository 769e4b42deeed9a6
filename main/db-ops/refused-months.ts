/**
 * All AI work is paused when the chapters of some months can't be written, because the AI gives no usable text or its
 * service fails. This file remembers these months. Their chapters are tried again, but don't pause the AI work a second
 * time. Otherwise, a month that a model always refuses would delay the analysis of new days again and again.
 */

import type { MonthKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'

export function rememberRefusedMonths(months: MonthKey[]): void {
  getDatabase()
    .prepare('insert or ignore into refused_months select value from json_each(?)')
    .run(JSON.stringify(months))
}

/**
 * Removes a month from the list of refused months. Call this when its chapter has been written after all, because the
 * AI service works again or another model has accepted the month.
 */
export function forgetRefusedMonth(month: MonthKey): void {
  getDatabase().prepare('delete from refused_months where month_key = ?').run(month)
}

export function isRefusedMonth(month: MonthKey): boolean {
  return getDatabase().prepare('select 1 from refused_months where month_key = ?').get(month) !== undefined
}
