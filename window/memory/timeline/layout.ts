/** Where the markers stand on the axis, and the cards above and below it. */

import { type DatedItem, REVEAL_SPAN, type TimelineItems } from './items.ts'
import type { TimelineScale } from './scale.ts'

export interface TimelineMarker {
  /** That of its first item. */
  id: string
  firstX: number
  lastX: number
  x: number
  items: DatedItem[]
}

export interface TimelineCard {
  item: DatedItem
  /** Of its marker. */
  x: number
  left: number
  side: Side
  /** From the axis. */
  offset: number
  opacity: number
}

type Side = 'top' | 'bottom'

export const CARD_HEIGHT = 64

const MERGE_DISTANCE = 32
const CARD_GAP = 12
/** The closest that a card comes to the axis; the dates need room below it. */
const INSETS = { top: 28, bottom: 40 }
/** Cards stand at different heights, so that their stems part them. */
const LANES = [0.24, 0.56, 0.56, 0.24] as const

export function layoutTimeline(
  { dated, priorityOrder }: Pick<TimelineItems, 'dated' | 'priorityOrder'>,
  scale: TimelineScale,
  zoom: number,
  viewportHeight: number,
): { markers: TimelineMarker[]; cards: TimelineCard[] } {
  const markers = mergeMarkers(dated, scale)
  const markerOf = new Map(markers.flatMap((marker) => marker.items.map((item) => [item, marker])))
  const lane = viewportHeight / 2 - CARD_HEIGHT
  const slotWidth = scale.cardWidth + CARD_GAP
  const taken = { top: new Map<number, number>(), bottom: new Map<number, number>() }
  const placed = new Map<DatedItem, TimelineCard>()

  for (const [place, item] of priorityOrder.entries()) {
    const opacity = Math.min(1, (zoom - item.revealAt) / REVEAL_SPAN)
    if (opacity <= 0) break // all others are revealed later still
    const x = markerOf.get(item)?.x ?? 0
    const left = Math.max(CARD_GAP, Math.min(x - scale.cardWidth / 2, scale.width - scale.cardWidth - CARD_GAP))
    const slot = Math.floor(left / slotWidth)

    const isFree = (side: Side) => {
      return (
        INSETS[side] <= lane &&
        [slot - 1, slot, slot + 1].every((near) => Math.abs((taken[side].get(near) ?? Infinity) - left) >= slotWidth)
      )
    }
    const sides: Side[] = place % 2 === 0 ? ['top', 'bottom'] : ['bottom', 'top']
    const side = sides.find(isFree)
    if (!side) continue
    taken[side].set(slot, left)
    const offset = INSETS[side] + Math.round((lane - INSETS[side]) * (LANES[place % 4] ?? 0))
    placed.set(item, { item, x, left, side, offset, opacity })
  }
  // In the order of time, in which the keyboard goes through them.
  return { markers, cards: dated.flatMap((item) => placed.get(item) ?? []) }
}

function mergeMarkers(dated: DatedItem[], scale: TimelineScale): TimelineMarker[] {
  const markers: TimelineMarker[] = []
  for (const item of dated) {
    const x = scale.xForDay(item.day)
    const last = markers.at(-1)
    if (last && x - last.firstX < MERGE_DISTANCE) {
      last.items.push(item)
      last.lastX = x
      last.x = (last.firstX + x) / 2
    } else {
      markers.push({ id: item.id, firstX: x, lastX: x, x, items: [item] })
    }
  }
  return markers
}
