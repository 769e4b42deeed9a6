/**
 * The timeline uses numbers for days: 0 is 1 January 1970. They are calendar days and don't depend on the user's time
 * zone, so they are parsed and formatted in UTC.
 */

import { createDayFormatter } from '../../ui/day-format.ts'

const DAY_MS = 86_400_000

export function dayIndexOf(date: string | null): number | null {
  const time = Date.parse(date ?? '')
  return Number.isNaN(time) ? null : Math.floor(time / DAY_MS)
}

const dayIndexToDate = (day: number) => new Date(day * DAY_MS)

/** Returns the number of the month that contains a day: year × 12 + month, where January is 0. */
export function monthIndexOf(day: number): number {
  const date = dayIndexToDate(day)
  return date.getUTCFullYear() * 12 + date.getUTCMonth()
}

/** Returns the first day of a month. The month is given as year × 12 + month, where January is 0. */
export function firstDayOfMonth(monthIndex: number): number {
  return Math.floor(Date.UTC(Math.floor(monthIndex / 12), monthIndex % 12) / DAY_MS)
}

function createDayIndexFormat(options: Intl.DateTimeFormatOptions): (day: number) => string {
  const format = createDayFormatter(options)
  return (day) => format(dayIndexToDate(day))
}

export const formatDayIndex = createDayIndexFormat({ dateStyle: 'medium' })
export const formatDayTick = createDayIndexFormat({ month: 'short', day: 'numeric' })
export const formatMonthTick = createDayIndexFormat({ month: 'short', year: 'numeric' })
export const formatYearTick = createDayIndexFormat({ year: 'numeric' })

export function formatDayRange(first: number, last: number): string {
  return first === last ? formatDayIndex(first) : `${formatDayIndex(first)} – ${formatDayIndex(last)}`
}
