import { format } from 'date-fns'
import { type DayKey, type MonthKey, parseDayKey } from '#shared/day-key.ts'

/**
 * Returns a function that formats days or months in the user's language. It always uses the Gregorian calendar, even if
 * the system uses another one. It also always uses UTC. A formatter for the local time zone would keep that zone, and
 * show the wrong day after the user has travelled to a different time zone.
 */
export function createDayFormatter(options: Intl.DateTimeFormatOptions): (day: DayKey | MonthKey | Date) => string {
  const formatter = new Intl.DateTimeFormat(undefined, { ...options, calendar: 'gregory', timeZone: 'UTC' })
  return (day) => {
    const midnight = new Date(day)
    return Number.isNaN(midnight.getTime()) ? '' : formatter.format(midnight)
  }
}

/** Returns a month in English, such as "March 2025". */
export function formatMonthKeyLong(month: MonthKey): string {
  return format(parseDayKey(`${month}-01`) ?? new Date(), 'MMMM yyyy')
}

/** Returns a month in the user's language, such as "März 2025". */
export const formatPeriodMonth = createDayFormatter({ month: 'long', year: 'numeric' })
