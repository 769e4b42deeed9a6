import { differenceInCalendarDays } from 'date-fns'
import { pluralize } from '#shared/pluralize.ts'

/**
 * Returns how many calendar days ago a date was, in words such as "yesterday" or "2 months ago". A month has 30 days.
 */
export function formatRelativeDay(date: Date): string {
  const days = Math.max(0, differenceInCalendarDays(new Date(), date))
  if (days === 0) return 'today'
  if (days === 1) return 'yesterday'
  if (days < 30) return `${days} days ago`
  const months = Math.round(days / 30)
  if (months < 12) return `${months} ${pluralize(months, 'month', 'months')} ago`
  const years = Math.round(months / 12)
  return `${years} ${pluralize(years, 'year', 'years')} ago`
}
