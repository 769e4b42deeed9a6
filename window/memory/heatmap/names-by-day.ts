import type { DayKey } from '#shared/day-key.ts'
import { plainName } from '../plain-name.ts'

export type DayNames = { id: string; title: string }[]

/** The moments of each day by their names, in the order of the alphabet. */
export function namesByDay(moments: { id: string; name: string | null; date: DayKey }[]): Map<DayKey, DayNames> {
  const days = new Map<DayKey, DayNames>()
  for (const { id, name, date } of moments) {
    const names = days.get(date) ?? []
    names.push({ id, title: plainName(name) || 'Untitled' })
    days.set(date, names)
  }
  const alphabet = new Intl.Collator()
  for (const names of days.values()) names.sort((a, b) => alphabet.compare(a.title, b.title))
  return days
}
