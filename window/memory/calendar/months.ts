/** The calendar's months as numbers, from January 1900. */

import { eachDayOfInterval, endOfMonth, endOfWeek, startOfWeek } from 'date-fns'

export type WeekStart = 0 | 1

const FIRST_YEAR = 1900
/** To December 2100. */
export const MONTH_COUNT = 2412

// A traveller's time zone changes while the program runs, so no date is kept here.
export const calendarMonthIndex = (day: Date) => clampMonth((day.getFullYear() - FIRST_YEAR) * 12 + day.getMonth())
export const calendarMonthAt = (index: number) => new Date(FIRST_YEAR, index)
export const clampMonth = (index: number) => Math.max(0, Math.min(index, MONTH_COUNT - 1))

/** Whole weeks, with the days of the neighbouring months that they begin and end with. */
export function calendarGridDays(month: Date, weekStartsOn: WeekStart): Date[] {
  return eachDayOfInterval({
    start: startOfWeek(month, { weekStartsOn }),
    end: endOfWeek(endOfMonth(month), { weekStartsOn }),
  })
}

/** The months that are drawn around the one in view. */
export function calendarRenderWindow(index: number): number[] {
  return [-2, -1, 0, 1, 2].map((step) => index + step).filter((month) => month === clampMonth(month))
}
