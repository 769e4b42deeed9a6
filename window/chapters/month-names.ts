import { format } from 'date-fns'
import { type MonthKey, parseDayKey } from '#shared/day-key.ts'
import { dayFormat } from '../ui/day-format.ts'

/** "March 2025", in the language of the program. */
export function formatMonthKeyLong(month: MonthKey): string {
  return format(parseDayKey(`${month}-01`) ?? new Date(), 'MMMM yyyy')
}

/** The same in the user's language. */
export const formatPeriodMonth = dayFormat({ month: 'long', year: 'numeric' })
