/** Calculates the positions of the markers on the axis, and of the cards above and below it. */

import { type DatedItem, REVEAL_SPAN, type TimelineItems } from './items.ts'
import type { TimelineScale } from './scale.ts'

export interface TimelineMarker {
  /** The id of its first item. */
  id: string
  firstX: number
  lastX: number
  x: number
  items: DatedItem[]
}

export interface TimelineCard {
  item: DatedItem
  /** The x position of the card's marker on the axis. */
  x: number
  left: number
  side: Side
  /** The distance between the card and the axis, in pixels. */
  offset: number
  opacity: number
}

type Side = 'top' | 'bottom'

export const CARD_HEIGHT = 64

/** Items share a marker if they are less than this many pixels apart. */
const MERGE_DISTANCE = 32
const CARD_GAP = 12
/** The smallest distance between a card and the axis, in pixels. Below the axis, the dates need space. */
const MIN_OFFSETS = { top: 28, bottom: 40 }
/**
 * Distances between the cards and the axis, as fractions of the available height. Some cards are near the axis, and
 * others are far from it. A line connects each card to the axis, and the lines of the far cards run between the near
 * cards and separate them.
 */
const HEIGHT_FRACTIONS = [0.24, 0.56, 0.56, 0.24] as const

export function layoutTimeline(
  { dated, priorityOrder }: Pick<TimelineItems, 'dated' | 'priorityOrder'>,
  scale: TimelineScale,
  zoom: number,
  viewportHeight: number,
): { markers: TimelineMarker[]; cards: TimelineCard[] } {
  const markers = createMarkers(dated, scale)
  const markerByItem = new Map(markers.flatMap((marker) => marker.items.map((item) => [item, marker])))
  const cardByItem = new Map<DatedItem, TimelineCard>()
  const placeCard = createCardPlacer(scale, viewportHeight)

  for (const [index, item] of priorityOrder.entries()) {
    const opacity = Math.min(1, (zoom - item.revealAt) / REVEAL_SPAN)
    if (opacity <= 0) break // all remaining cards appear only at a higher zoom
    const x = markerByItem.get(item)?.x ?? 0
    const place = placeCard(x, index)
    if (place) cardByItem.set(item, { item, x, opacity, ...place })
  }
  // The Tab key follows the order of the cards, so they are returned in chronological order.
  return { markers, cards: dated.flatMap((item) => cardByItem.get(item) ?? []) }
}

type Place = Pick<TimelineCard, 'left' | 'side' | 'offset'>

/**
 * Returns a function that places a card near its marker at `x`. That function returns undefined if there isn't enough
 * space. `index` is the card's position in the order of priority.
 */
function createCardPlacer(
  { width, cardWidth }: TimelineScale,
  viewportHeight: number,
): (x: number, index: number) => Place | undefined {
  const placedCards = { top: new PlacedCards(cardWidth), bottom: new PlacedCards(cardWidth) }
  const maxOffset = viewportHeight / 2 - CARD_HEIGHT
  const maxLeft = width - cardWidth - CARD_GAP

  return (x, index) => {
    const left = Math.max(CARD_GAP, Math.min(x - cardWidth / 2, maxLeft))
    const preferredSides: Side[] = index % 2 === 0 ? ['top', 'bottom'] : ['bottom', 'top']
    const side = preferredSides.find((side) => MIN_OFFSETS[side] <= maxOffset && placedCards[side].hasSpaceAt(left))
    if (!side) return undefined
    placedCards[side].add(left)
    const availableHeight = maxOffset - MIN_OFFSETS[side]
    const offset = MIN_OFFSETS[side] + Math.round(availableHeight * (HEIGHT_FRACTIONS[index % 4] ?? 0))
    return { left, side, offset }
  }
}

/**
 * Remembers where the cards on one side of the axis are. The canvas is divided into slots that are as wide as a card
 * with its gap. A new card can therefore only overlap cards in its own slot and in the two slots beside it.
 */
class PlacedCards {
  readonly #slotWidth: number
  readonly #leftBySlot = new Map<number, number>()

  constructor(cardWidth: number) {
    this.#slotWidth = cardWidth + CARD_GAP
  }

  hasSpaceAt(left: number): boolean {
    const slot = Math.floor(left / this.#slotWidth)
    return [slot - 1, slot, slot + 1].every((nearbySlot) => {
      const otherLeft = this.#leftBySlot.get(nearbySlot)
      return otherLeft === undefined || Math.abs(otherLeft - left) >= this.#slotWidth
    })
  }

  add(left: number): void {
    this.#leftBySlot.set(Math.floor(left / this.#slotWidth), left)
  }
}

/** Creates the markers on the axis. Items that are close together share a marker. */
function createMarkers(dated: DatedItem[], scale: TimelineScale): TimelineMarker[] {
  const markers: TimelineMarker[] = []
  for (const item of dated) {
    const x = scale.xForDay(item.day)
    const lastMarker = markers.at(-1)
    if (lastMarker && x - lastMarker.firstX < MERGE_DISTANCE) {
      lastMarker.items.push(item)
      lastMarker.lastX = x
      lastMarker.x = (lastMarker.firstX + x) / 2
    } else {
      markers.push({ id: item.id, firstX: x, lastX: x, x, items: [item] })
    }
  }
  return markers
}
