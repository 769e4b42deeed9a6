/** Decides in which order the cards of a thread's timeline appear while the user zooms in. */

import type { ThreadTimelineMoment } from '#shared/moments.ts'
import { plainMomentName } from '../plain-moment-name.ts'
import { dayIndexOf } from './day-index.ts'

export interface TimelineItem {
  id: string
  title: string
  day: number | null
  /** The significance of the moment: 0 is low, 2 is high. */
  rank: 0 | 1 | 2
  /** Whether the moment is one of the thread's key moments, whose cards are visible at every zoom level. */
  key: boolean
  /** The zoom level (0 to 1) at which the card begins to appear. Negative if the card is always visible. */
  revealAt: number
}

export type DatedItem = TimelineItem & { day: number }

export interface TimelineItems {
  dated: DatedItem[]
  undated: TimelineItem[]
  /** The order in which the cards are placed. If there isn't enough space, the last ones are left out. */
  priorityOrder: DatedItem[]
}

/**
 * Cards fade in while the user zooms in. This is how much the zoom level must increase from the beginning to the end of
 * the fading.
 */
export const REVEAL_SPAN = 0.16
/**
 * The cards of the key moments are visible at every zoom level. At this level, the first of the other cards appears.
 */
const FIRST_REVEAL_ZOOM = 0.025
/**
 * The difference between the zoom levels at which the first and the last card appear. The cards of key moments don't
 * count, because they are always visible.
 */
const REVEAL_ZOOM_RANGE = 0.75
/** Two moments are near each other if there are at most this many days between them. */
const NEARBY_DAYS = 7

type ItemMoment = Pick<ThreadTimelineMoment, 'id' | 'name' | 'date' | 'updated_at' | 'significance'>

export function buildTimelineItems(moments: ItemMoment[], keyMomentIds: ReadonlySet<string>): TimelineItems {
  const items = moments.map((moment) => createTimelineItem(moment, keyMomentIds.has(moment.id)))
  const dated = items.filter(isDated).sort((a, b) => a.day - b.day || compareImportance(a, b))
  const undated = items.filter((item) => !isDated(item)).sort(compareImportance)

  if (!dated.some(({ key }) => key)) markMostSignificantAsKey(dated)
  assignRevealZooms(dated)
  return { dated, undated, priorityOrder: dated.toSorted(comparePriority) }
}

function createTimelineItem(
  { id, name, date, updated_at, significance }: ItemMoment,
  isKeyMoment: boolean,
): TimelineItem {
  return {
    id,
    title: plainMomentName(name) || 'Untitled moment',
    day: dayIndexOf(date) ?? dayIndexOf(updated_at),
    rank: getRank(significance),
    key: isKeyMoment,
    revealAt: -REVEAL_SPAN,
  }
}

function getRank(significance: ItemMoment['significance']): TimelineItem['rank'] {
  if (significance === 'high') return 2
  return significance === 'medium' ? 1 : 0
}

const isDated = (item: TimelineItem): item is DatedItem => item.day !== null

const compareKeyMomentsFirst = (a: TimelineItem, b: TimelineItem) => Number(b.key) - Number(a.key)

function compareImportance(a: TimelineItem, b: TimelineItem): number {
  return compareKeyMomentsFirst(a, b) || b.rank - a.rank || (a.id < b.id ? -1 : 1)
}

function comparePriority(a: TimelineItem, b: TimelineItem): number {
  return compareKeyMomentsFirst(a, b) || a.revealAt - b.revealAt || b.rank - a.rank
}

/**
 * Makes the latest of the most significant items a key moment. Without any key moment, the timeline would show no cards
 * at zoom 0.
 */
function markMostSignificantAsKey(dated: DatedItem[]): void {
  const highestRank = Math.max(...dated.map(({ rank }) => rank))
  const item = dated.findLast(({ rank }) => rank === highestRank)
  if (item) item.key = true
}

/** Sets the zoom level at which each card appears. Key moments are left out, because their cards are always visible. */
function assignRevealZooms(dated: DatedItem[]): void {
  const nearbyCounts = countNearbyMoments(dated)
  const revealOrder = dated
    .map((item, index) => ({ item, delay: calculateRevealDelay(item.rank, nearbyCounts[index] ?? 1, index) }))
    .filter(({ item: { key: isKeyMoment } }) => !isKeyMoment)
    .sort((a, b) => a.delay - b.delay)
  const lastPosition = Math.max(1, revealOrder.length - 1)
  for (const [position, { item }] of revealOrder.entries()) {
    item.revealAt = FIRST_REVEAL_ZOOM + (REVEAL_ZOOM_RANGE * position) / lastPosition
  }
}

// While the user zooms in, the cards appear one after the other. These numbers say how much a card is delayed by a low
// significance, by many moments nearby, and by the moment's position in the list. Only the ratio of the numbers
// matters.
const INSIGNIFICANCE_WEIGHT = 0.16
const DENSITY_WEIGHT = 0.38
const TURN_WEIGHT = 0.018

/**
 * The card of a moment appears later if many other moments are near it. More than this many don't delay the card any
 * further.
 */
const FULL_DENSITY_COUNT = 32
/**
 * The delay grows with each successive moment. After this many moments, it begins at its lowest value again. So the
 * cards of neighbouring moments don't appear at the same time.
 */
const TURN_COUNT = 7

/**
 * Returns a number that decides how far the user must zoom in until a card appears. Significant moments get a low
 * number and appear first. Moments with many others near them get a high number.
 */
function calculateRevealDelay(rank: number, nearbyCount: number, index: number): number {
  const insignificance = 2 - rank
  const density = Math.min(1, Math.log2(nearbyCount) / Math.log2(FULL_DENSITY_COUNT))
  // Neighbouring moments get different delays, so that the first cards are spread over the whole timeline. With equal
  // delays, the cards would appear from left to right.
  const turn = index % TURN_COUNT
  return insignificance * INSIGNIFICANCE_WEIGHT + density * DENSITY_WEIGHT + turn * TURN_WEIGHT
}

/** Returns for each item how many items are near it, including itself. The items must be sorted by day. */
function countNearbyMoments(dated: DatedItem[]): number[] {
  const days = dated.map(({ day }) => day)
  const counts: number[] = []
  let windowStart = 0
  let windowEnd = 0 // the first index after the window
  for (const day of days) {
    while ((days[windowStart] ?? Infinity) < day - NEARBY_DAYS) windowStart += 1
    while ((days[windowEnd] ?? Infinity) <= day + NEARBY_DAYS) windowEnd += 1
    counts.push(windowEnd - windowStart)
  }
  return counts
}
