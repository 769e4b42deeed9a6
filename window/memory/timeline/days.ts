/** Days as whole numbers since 1970. They are days of the calendar, so the timeline reads and writes them without a time zone. */

import { dayFormat } from '../../ui/day-format.ts'

const DAY_MS = 86_400_000

export function dayIndexOf(date: string | null): number | null {
  const time = Date.parse(date ?? '')
  return Number.isNaN(time) ? null : Math.floor(time / DAY_MS)
}

export const dateOfDay = (day: number) => new Date(day * DAY_MS)

/** The first day of a month that is counted through all years. */
export const dayOfMonth = (month: number) => Math.floor(Date.UTC(Math.floor(month / 12), month % 12) / DAY_MS)

const inWords = (options: Intl.DateTimeFormatOptions) => {
  const format = dayFormat(options)
  return (day: number) => format(dateOfDay(day))
}

export const formatDayIndex = inWords({ dateStyle: 'medium' })
export const formatDayTick = inWords({ month: 'short', day: 'numeric' })
export const formatMonthTick = inWords({ month: 'short', year: 'numeric' })
export const formatYearTick = inWords({ year: 'numeric' })

export function formatDayRange(first: number, last: number): string {
  return first === last ? formatDayIndex(first) : `${formatDayIndex(first)} – ${formatDayIndex(last)}`
}
