/** The calendar uses numbers for months: 0 is January 1900, and the last month is December 2100. */

import { eachDayOfInterval, endOfMonth, endOfWeek, startOfWeek } from 'date-fns'

export type WeekStart = 0 | 1

const FIRST_YEAR = 1900
export const MONTH_COUNT = 2412

// Don't store a `Date` at the top level of this file. It would be wrong after a change of the time zone.
export const calendarMonthIndex = (day: Date) => clampMonth((day.getFullYear() - FIRST_YEAR) * 12 + day.getMonth())
export const calendarMonthAt = (index: number) => new Date(FIRST_YEAR, index)
export const clampMonth = (index: number) => Math.max(0, Math.min(index, MONTH_COUNT - 1))

/**
 * Returns all days of the weeks that the month touches, so the first and last days can belong to neighbouring months.
 */
export function calendarGridDays(month: Date, weekStartsOn: WeekStart): Date[] {
  return eachDayOfInterval({
    start: startOfWeek(month, { weekStartsOn }),
    end: endOfWeek(endOfMonth(month), { weekStartsOn }),
  })
}

export function calendarRenderWindow(index: number): number[] {
  const months = [-2, -1, 0, 1, 2].map((offset) => index + offset)
  return months.filter((month) => month >= 0 && month < MONTH_COUNT)
}
