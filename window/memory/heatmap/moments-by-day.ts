import type { DayKey } from '#shared/day-key.ts'
import { plainMomentName } from '../plain-moment-name.ts'

export interface DayMoment {
  id: string
  title: string
}

/** Groups moments by day. The moments of each day are sorted by title. */
export function groupMomentsByDay(
  moments: { id: string; name: string | null; date: DayKey }[],
): Map<DayKey, DayMoment[]> {
  const momentsByDay = new Map<DayKey, DayMoment[]>()
  for (const { id, name, date } of moments) {
    const dayMoments = momentsByDay.get(date) ?? []
    dayMoments.push({ id, title: plainMomentName(name) || 'Untitled' })
    momentsByDay.set(date, dayMoments)
  }
  const collator = new Intl.Collator()
  for (const dayMoments of momentsByDay.values()) dayMoments.sort((a, b) => collator.compare(a.title, b.title))
  return momentsByDay
}
