import { differenceInCalendarDays, subDays } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'

/** Counts the consecutive days with an entry up to today. If today has no entry yet, it counts up to yesterday. */
export function countWritingStreak(writtenDays: ReadonlySet<DayKey>, today: Date): number {
  const start = writtenDays.has(toDayKey(today)) ? 0 : 1
  let end = start
  while (writtenDays.has(toDayKey(subDays(today, end)))) end += 1
  return end - start
}

/**
 * Returns the percentage of days with an entry, such as "74.6%". In the current year, only the days up to today count.
 */
export function formatShareOfWrittenDays(writtenCount: number, year: number, today: Date): string {
  const end = year === today.getFullYear() ? today : new Date(year, 11, 31)
  const elapsedDays = differenceInCalendarDays(end, new Date(year, 0, 1)) + 1
  return `${Math.min(100, (writtenCount / elapsedDays) * 100).toFixed(1)}%`
}
