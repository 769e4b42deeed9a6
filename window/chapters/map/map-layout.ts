/**
 * Calculates the positions on the connection map: the threads are on an ellipse, the moments near their threads.
 * Whatever looks random is derived from ids, so the same month always gives the same map.
 */

import { seededHashFraction } from '../hash.ts'
import type { ConnectionGraph, ConnectionLink, MomentNode, ThreadNode } from './connection-graph.ts'

/** All sizes are in SVG units. The centre of the map is at 0, 0. */
export const MAP_WIDTH = 900
export const MAP_HEIGHT = 500

const MAX_THREADS = 12
const MAX_MOMENTS = 72
const ELLIPSE = { x: 330, y: 175 }
/** The largest horizontal and vertical distance of a moment from the centre. */
const MOMENT_BOUNDS = { x: ELLIPSE.x + 70, y: ELLIPSE.y + 55 }
/** The distance of a moment from the middle of its threads. */
const MOMENT_DISTANCE = { from: 72, to: 142 }
export const MOMENT_RADIUS = 3.6
/** The radius of the invisible button around a moment. */
export const MOMENT_HIT_RADIUS = 13
/** The smallest distance between two moments, so that their buttons don't overlap. */
const MIN_DISTANCE = 2 * MOMENT_HIT_RADIUS + 2
const THREAD_RADIUS = { min: 4.5, max: 14, scale: 1.45, exponent: 2.2 }
const SPIRAL_STEPS = 180
const SPIRAL_RADIUS = 7
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))

export interface Point {
  x: number
  y: number
}

export type PlacedThread = ThreadNode & Point & { radius: number }
export type PlacedMoment = MomentNode & Point

export interface ConnectionMapLayout {
  threads: PlacedThread[]
  moments: PlacedMoment[]
  links: ConnectionLink[]
}

/** Shows the threads with the most moments, and the latest of these moments. Returns null if there are no links. */
export function layoutConnectionMap({ threads, moments, links }: ConnectionGraph): ConnectionMapLayout | null {
  const momentCounts = countBy(links, ({ source }) => source)
  const topThreads = threads
    .toSorted((a, b) => (momentCounts.get(b.id) ?? 0) - (momentCounts.get(a.id) ?? 0) || a.id.localeCompare(b.id))
    .slice(0, MAX_THREADS)
  if (topThreads.length === 0) return null

  const topThreadIds = new Set(topThreads.map(({ id }) => id))
  const linksOfTopThreads = links.filter(({ source }) => topThreadIds.has(source))
  const shownMomentIds = findLatestMomentIds(moments, linksOfTopThreads)
  const shownLinks = linksOfTopThreads.filter(({ target }) => shownMomentIds.has(target))

  const placedThreads = placeThreads(topThreads, shownLinks)
  const threadPositions = new Map<string, Point>(placedThreads.map((thread) => [thread.id, thread]))
  const placedMoments = moments
    .filter(({ id }) => shownMomentIds.has(id))
    .map((moment) => {
      const threadPoints = shownLinks
        .filter(({ target }) => target === moment.id)
        .map(({ source }) => threadPositions.get(source))
      return { ...moment, ...placeMoment(moment.id, threadPoints as Point[]) }
    })
  return { threads: placedThreads, moments: spreadMomentNodes(placedMoments), links: shownLinks }
}

function findLatestMomentIds(moments: MomentNode[], links: ConnectionLink[]): Set<string> {
  const dayByMomentId = new Map(moments.map(({ id, date }) => [id, date]))
  const dayOf = (id: MomentNode['id']) => dayByMomentId.get(id) ?? ''
  const linkedIds = [...new Set(links.map(({ target }) => target))]
  return new Set(linkedIds.sort((a, b) => compareStrings(dayOf(a), dayOf(b))).slice(-MAX_MOMENTS))
}

/** Puts the first thread at the top of the ellipse, and the others clockwise. */
function placeThreads(threads: ThreadNode[], links: ConnectionLink[]): PlacedThread[] {
  const linkCounts = countBy(links, ({ source }) => source)
  const allCounts = threads.map(({ id }) => linkCounts.get(id) ?? 0)
  const [min, max] = [Math.min(...allCounts), Math.max(...allCounts)]
  return threads.map((thread, index) => {
    const angle = -Math.PI / 2 + (2 * Math.PI * index) / threads.length
    const position = threads.length === 1 ? { x: 0, y: 0 } : pointOnEllipse(angle)
    return {
      ...thread,
      ...position,
      radius: THREAD_RADIUS.scale * threadNodeRadius(linkCounts.get(thread.id) ?? 0, max, min),
    }
  })
}

const pointOnEllipse = (angle: number) => ({ x: ELLIPSE.x * Math.cos(angle), y: ELLIPSE.y * Math.sin(angle) })

export function threadNodeRadius(value: number, max: number, min: number): number {
  const share = max === min ? 0.35 : (Math.log(1 + value) / Math.log(1 + max)) ** THREAD_RADIUS.exponent
  return THREAD_RADIUS.min + share * (THREAD_RADIUS.max - THREAD_RADIUS.min)
}

/**
 * Returns a position near the middle of the moment's threads. With a single thread, it is on the side of the centre.
 */
function placeMoment(id: string, threadPoints: Point[]): Point {
  const middle = {
    x: threadPoints.reduce((sum, { x }) => sum + x, 0) / threadPoints.length,
    y: threadPoints.reduce((sum, { y }) => sum + y, 0) / threadPoints.length,
  }
  const randomFraction = seededHashFraction(id, 29)
  const angleToCentre = middle.x === 0 && middle.y === 0 ? Math.PI : Math.atan2(-middle.y, -middle.x)
  const angle =
    threadPoints.length === 1 ? angleToCentre + (randomFraction - 0.5) * 0.8 * Math.PI : randomFraction * 2 * Math.PI
  const distance = MOMENT_DISTANCE.from + seededHashFraction(id, 41) * (MOMENT_DISTANCE.to - MOMENT_DISTANCE.from)
  return moveWithinBounds(middle, angle, distance)
}

/** Moves a point in a direction, but not further than `MOMENT_BOUNDS`. */
function moveWithinBounds({ x, y }: Point, angle: number, distance: number): Point {
  return {
    x: clamp(x + distance * Math.cos(angle), MOMENT_BOUNDS.x),
    y: clamp(y + distance * Math.sin(angle), MOMENT_BOUNDS.y),
  }
}

const clamp = (value: number, bound: number) => Math.min(bound, Math.max(-bound, value))

/** Moves moments apart that are too close to each other to be clicked separately. */
export function spreadMomentNodes<Moment extends Point & { id: string }>(moments: Moment[]): Moment[] {
  const placed: Moment[] = []
  for (const moment of moments) placed.push({ ...moment, ...findFreePosition(moment, placed) })
  return placed
}

/** Returns the nearest position with enough distance from all others, or undefined if the map is full. */
function findFreePosition(moment: Point & { id: string }, placed: Point[]): Point | undefined {
  const isFree = ({ x, y }: Point) => placed.every((other) => Math.hypot(other.x - x, other.y - y) >= MIN_DISTANCE)
  for (const positions of [spiralPositions(moment), gridPositions()]) {
    for (const position of positions) if (isFree(position)) return position
  }
}

function* spiralPositions(moment: Point & { id: string }): Generator<Point> {
  const startAngle = seededHashFraction(moment.id, 67) * 2 * Math.PI
  for (let step = 0; step < SPIRAL_STEPS; step++) {
    yield moveWithinBounds(moment, startAngle + step * GOLDEN_ANGLE, SPIRAL_RADIUS * Math.sqrt(step))
  }
}

function* gridPositions(): Generator<Point> {
  for (let y = -MOMENT_BOUNDS.y; y <= MOMENT_BOUNDS.y; y += MIN_DISTANCE) {
    for (let x = -MOMENT_BOUNDS.x; x <= MOMENT_BOUNDS.x; x += MIN_DISTANCE) yield { x, y }
  }
}

function countBy<Item, Key>(items: Item[], keyOf: (item: Item) => Key): Map<Key, number> {
  const counts = new Map<Key, number>()
  for (const item of items) counts.set(keyOf(item), (counts.get(keyOf(item)) ?? 0) + 1)
  return counts
}

const compareStrings = (a: string, b: string) => (a === b ? 0 : a < b ? -1 : 1)
