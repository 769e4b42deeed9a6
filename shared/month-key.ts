import { type MonthKey, toDayKey } from './day-key.ts'

export const MONTH_KEY_PATTERN = /^\d{4}-(0[1-9]|1[0-2])$/

export function isMonthKey(value: unknown): value is MonthKey {
  return typeof value === 'string' && MONTH_KEY_PATTERN.test(value)
}

/** The month in the user's calendar, whatever it is elsewhere. */
export function getLocalMonthKey(date = new Date()): MonthKey {
  return toDayKey(date).slice(0, 'YYYY-MM'.length)
}

/** Only a month that is over can have a chapter. */
export function isCompletedMonth(monthKey: unknown, now = new Date()): monthKey is MonthKey {
  return isMonthKey(monthKey) && monthKey < getLocalMonthKey(now)
}
