import { differenceInCalendarDays, subDays } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'

/** Counts the consecutive days with an entry up to today. If today has no entry yet, it counts up to yesterday. */
export function countWritingStreak(writtenDays: ReadonlySet<DayKey>, today: Date): number {
  const hasWrittenToday = writtenDays.has(toDayKey(today))
  const lastDay = hasWrittenToday ? today : subDays(today, 1)
  let streak = 0
  while (writtenDays.has(toDayKey(subDays(lastDay, streak)))) streak += 1
  return streak
}

/**
 * Returns the percentage of days with an entry, such as "74.6%". In the current year, only the days up to today count.
 */
export function formatShareOfWrittenDays(writtenCount: number, year: number, today: Date): string {
  const lastDay = year === today.getFullYear() ? today : new Date(year, 11, 31)
  const elapsedDays = differenceInCalendarDays(lastDay, new Date(year, 0, 1)) + 1
  const percentage = Math.min(100, (writtenCount / elapsedDays) * 100)
  return `${percentage.toFixed(1)}%`
}
