/** Decides which moments of a thread speak first, and which only when there is room for them. */

import type { ThreadTimelineMoment } from '#shared/moments.ts'
import { plainName } from '../plain-name.ts'
import { dayIndexOf } from './days.ts'

export interface TimelineItem {
  id: string
  title: string
  day: number | null
  /** How much it mattered: 0 to 2. */
  rank: 0 | 1 | 2
  /** One of the few that stand for the whole thread. */
  key: boolean
  /** The zoom at which its card begins to appear. */
  revealAt: number
}

export type DatedItem = TimelineItem & { day: number }

export interface TimelineItems {
  dated: DatedItem[]
  undated: TimelineItem[]
  /** Whose card is placed before whose. */
  priorityOrder: DatedItem[]
}

/** The way of the zoom over which a card fades in. */
export const REVEAL_SPAN = 0.16
/** Moments within so many days of each other make a crowd. */
const CROWD_DAYS = 7

type ItemMoment = Pick<ThreadTimelineMoment, 'id' | 'name' | 'date' | 'updated_at' | 'significance'>

export function buildTimelineItems(moments: ItemMoment[], keyMomentIds: ReadonlySet<string>): TimelineItems {
  const items = moments.map(
    ({ id, name, date, updated_at, significance }): TimelineItem => ({
      id,
      title: plainName(name) || 'Untitled moment',
      day: dayIndexOf(date) ?? dayIndexOf(updated_at),
      rank: significance === 'high' ? 2 : significance === 'medium' ? 1 : 0,
      key: keyMomentIds.has(id),
      revealAt: -REVEAL_SPAN,
    }),
  )
  const isDated = (item: TimelineItem): item is DatedItem => item.day !== null
  const byImportance = (a: TimelineItem, b: TimelineItem) => {
    return Number(b.key) - Number(a.key) || b.rank - a.rank || (a.id < b.id ? -1 : 1)
  }
  const dated = items.filter(isDated).sort((a, b) => a.day - b.day || byImportance(a, b))
  const undated = items.filter((item) => !isDated(item)).sort(byImportance)

  if (!dated.some(({ key }) => key)) {
    const highest = Math.max(...dated.map(({ rank }) => rank))
    const stand = dated.findLast(({ rank }) => rank === highest)
    if (stand) stand.key = true
  }
  revealOneByOne(dated)
  const priorityOrder = dated.toSorted(
    (a, b) => Number(b.key) - Number(a.key) || a.revealAt - b.revealAt || b.rank - a.rank,
  )
  return { dated, undated, priorityOrder }
}

/** What mattered comes early, what stands in a crowd late; the rest takes turns, so that all parts of the time fill up. */
function revealOneByOne(dated: DatedItem[]): void {
  const crowds = crowdSizes(dated)
  const waiting = dated
    .map((item, place) => {
      const crowding = Math.min(1, Math.log2(crowds[place] ?? 1) / 5)
      return { item, priority: (2 - item.rank) * 0.16 + crowding * 0.38 + (place % 7) * 0.018 }
    })
    .filter(({ item }) => !item.key)
    .sort((a, b) => a.priority - b.priority)
  for (const [turn, { item }] of waiting.entries()) {
    item.revealAt = 0.025 + (0.75 * turn) / Math.max(1, waiting.length - 1)
  }
}

function crowdSizes(dated: DatedItem[]): number[] {
  let first = 0
  let end = 0
  return dated.map(({ day }) => {
    while ((dated[first] as DatedItem).day < day - CROWD_DAYS) first += 1
    while (end < dated.length && (dated[end] as DatedItem).day <= day + CROWD_DAYS) end += 1
    return end - first
  })
}
