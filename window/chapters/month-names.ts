import { format } from 'date-fns'
import { type MonthKey, parseDayKey } from '#shared/day-key.ts'

const firstDay = (month: MonthKey) => parseDayKey(`${month}-01`) ?? new Date()

/** "March 2025", in the language of the program. */
export function formatMonthKeyLong(month: MonthKey): string {
  return format(firstDay(month), 'MMMM yyyy')
}

/** The same in the user's language. */
export function formatPeriodMonth(month: MonthKey): string {
  return firstDay(month).toLocaleDateString(undefined, { month: 'long', year: 'numeric' })
}
