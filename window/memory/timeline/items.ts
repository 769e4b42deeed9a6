/** Decides in which order the moments of a thread get a card while the user zooms in. */

import type { ThreadTimelineMoment } from '#shared/moments.ts'
import { plainMomentName } from '../plain-moment-name.ts'
import { dayIndexOf } from './day-index.ts'

export interface TimelineItem {
  id: string
  title: string
  day: number | null
  /** The significance of the moment: 0 is low, 2 is high. */
  rank: 0 | 1 | 2
  /** Whether the moment is one of the thread's key moments, whose cards are visible at every zoom. */
  key: boolean
  /** The zoom (0 to 1) at which its card begins to appear. */
  revealAt: number
}

export type DatedItem = TimelineItem & { day: number }

export interface TimelineItems {
  dated: DatedItem[]
  undated: TimelineItem[]
  /** The order in which the cards are placed. If there isn't enough space, the last ones are left out. */
  priorityOrder: DatedItem[]
}

/** How far the user must zoom in until a card that has begun to appear is completely visible. */
export const REVEAL_SPAN = 0.16
/** Moments are near each other if there are at most this many days between them. */
const NEARBY_DAYS = 7

type ItemMoment = Pick<ThreadTimelineMoment, 'id' | 'name' | 'date' | 'updated_at' | 'significance'>

export function buildTimelineItems(moments: ItemMoment[], keyMomentIds: ReadonlySet<string>): TimelineItems {
  const items = moments.map(
    ({ id, name, date, updated_at, significance }): TimelineItem => ({
      id,
      title: plainMomentName(name) || 'Untitled moment',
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
    const representative = dated.findLast(({ rank }) => rank === highest)
    if (representative) representative.key = true
  }
  assignRevealZooms(dated)
  const priorityOrder = dated.toSorted(
    (a, b) => Number(b.key) - Number(a.key) || a.revealAt - b.revealAt || b.rank - a.rank,
  )
  return { dated, undated, priorityOrder }
}

/**
 * Sets the zoom at which each card appears. Significant moments come early, and moments with many others near them come
 * late. Otherwise, the different parts of the timeline take turns.
 */
function assignRevealZooms(dated: DatedItem[]): void {
  const nearbyCounts = countNearbyMoments(dated)
  const otherItems = dated
    .map((item, index) => {
      const density = Math.min(1, Math.log2(nearbyCounts[index] ?? 1) / 5)
      return { item, priority: (2 - item.rank) * 0.16 + density * 0.38 + (index % 7) * 0.018 }
    })
    .filter(({ item }) => !item.key)
    .sort((a, b) => a.priority - b.priority)
  for (const [turn, { item }] of otherItems.entries()) {
    item.revealAt = 0.025 + (0.75 * turn) / Math.max(1, otherItems.length - 1)
  }
}

function countNearbyMoments(dated: DatedItem[]): number[] {
  let first = 0
  let end = 0
  return dated.map(({ day }) => {
    while ((dated[first] as DatedItem).day < day - NEARBY_DAYS) first += 1
    while (end < dated.length && (dated[end] as DatedItem).day <= day + NEARBY_DAYS) end += 1
    return end - first
  })
}
