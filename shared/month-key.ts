import { type DayKey, type MonthKey, toDayKey } from './day-key.ts'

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

/** The month's first and last day. */
export function getMonthDateBounds(monthKey: MonthKey): { fromDate: DayKey; toDate: DayKey } {
  if (!isMonthKey(monthKey)) throw new Error(`Invalid month key: ${monthKey}`)
  const [year = 0, month = 0] = monthKey.split('-').map(Number)
  // The month's number counts from 1, so this is day 0 of the next one.
  const lastDay = new Date(Date.UTC(year, month, 0)).getUTCDate()
  return { fromDate: `${monthKey}-01`, toDate: `${monthKey}-${lastDay}` }
}
