import type { DayKey, MonthKey } from '#shared/day-key.ts'

/**
 * Writes days, or whole months, in the user's language. They go by the calendar of the journal, also where the system has
 * another, and by no time zone, since a format keeps the one that it was made in and a traveller leaves that.
 */
export function dayFormat(options: Intl.DateTimeFormatOptions): (day: DayKey | MonthKey | Date) => string {
  const format = new Intl.DateTimeFormat(undefined, { ...options, calendar: 'gregory', timeZone: 'UTC' })
  return (day) => {
    const midnight = new Date(day)
    return Number.isNaN(midnight.getTime()) ? '' : format.format(midnight)
  }
}
