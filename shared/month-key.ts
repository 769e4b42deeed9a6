import { type DayKey, type MonthKey, toDayKey } from './day-key.ts'

export const MONTH_KEY_PATTERN = /^\d{4}-(0[1-9]|1[0-2])$/

export function isMonthKey(value: unknown): value is MonthKey {
  return typeof value === 'string' && MONTH_KEY_PATTERN.test(value)
}

export function getLocalMonthKey(date = new Date()): MonthKey {
  return toDayKey(date).slice(0, 'YYYY-MM'.length)
}

/** Returns whether a month is over. Only then can it have a chapter. */
export function isCompletedMonth(monthKey: unknown, now = new Date()): monthKey is MonthKey {
  return isMonthKey(monthKey) && monthKey < getLocalMonthKey(now)
}

export function getMonthDateBounds(monthKey: MonthKey): { fromDate: DayKey; toDate: DayKey } {
  if (!isMonthKey(monthKey)) throw new Error(`Invalid month key: ${monthKey}`)
  const [year = 0, month = 0] = monthKey.split('-').map(Number)
  // `Date.UTC` counts months from 0, so `month` means the month after `monthKey` here. Day 0 of that month is the last
  // day of the month `monthKey`.
  const lastDay = new Date(Date.UTC(year, month, 0)).getUTCDate()
  return { fromDate: `${monthKey}-01`, toDate: `${monthKey}-${lastDay}` }
}
