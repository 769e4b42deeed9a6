import { format } from 'date-fns'
import { type DayKey, type MonthKey, parseDayKey } from '#shared/day-key.ts'

/**
 * Writes days, or whole months, in the user's language. They go by the calendar of the journal, also where the system has
 * another, and by no time zone, since a format keeps the one that it was made in and a traveller leaves that.
 */
export function dayFormat(options: Intl.DateTimeFormatOptions): (day: DayKey | MonthKey | Date) => string {
  const formatter = new Intl.DateTimeFormat(undefined, { ...options, calendar: 'gregory', timeZone: 'UTC' })
  return (day) => {
    const midnight = new Date(day)
    return Number.isNaN(midnight.getTime()) ? '' : formatter.format(midnight)
  }
}

/** "March 2025", in the language of the program. */
export function formatMonthKeyLong(month: MonthKey): string {
  return format(parseDayKey(`${month}-01`) ?? new Date(), 'MMMM yyyy')
}

/** The same in the user's language. */
export const formatPeriodMonth = dayFormat({ month: 'long', year: 'numeric' })
