import { differenceInCalendarDays, subDays } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'

/** The days in a row that have an entry, up to today; or up to yesterday, as long as today may still get one. */
export function countStreak(writtenDays: ReadonlySet<DayKey>, today: Date): number {
  const start = writtenDays.has(toDayKey(today)) ? 0 : 1
  let end = start
  while (writtenDays.has(toDayKey(subDays(today, end)))) end += 1
  return end - start
}

/** Of the year's days, as far as they have come, those with an entry: "74.6%". */
export function shareOfDays(writtenCount: number, year: number, today: Date): string {
  const end = year === today.getFullYear() ? today : new Date(year, 11, 31)
  const elapsed = differenceInCalendarDays(end, new Date(year, 0, 1)) + 1
  return `${Math.min(100, (writtenCount / elapsed) * 100).toFixed(1)}%`
}
