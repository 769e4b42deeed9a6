/**
 * Calculates the positions on the connection map: the threads are on an ellipse, the moments near their threads.
 * Whatever looks random is derived from ids, so the same month always gives the same map.
 */

import { seededHashFraction } from '../hash.ts'
import type { ConnectionGraph, ConnectionLink, MomentNode, ThreadNode } from './connection-graph.ts'

/** All sizes are in SVG units. The centre of the map is at 0, 0. */
export const MAP_WIDTH = 900
export const MAP_HEIGHT = 500

const CENTRE = { x: 0, y: 0 }

const MAX_THREADS = 12
const MAX_MOMENTS = 72
/** The horizontal and the vertical radius of the ellipse on which the threads are. */
const ELLIPSE = { x: 330, y: 175 }
/** The largest horizontal and vertical distance of a moment from the centre. */
const MOMENT_BOUNDS = { x: ELLIPSE.x + 70, y: ELLIPSE.y + 55 }
/** The smallest and the largest distance between a moment and the average position of its threads. */
const MOMENT_DISTANCE = { min: 72, max: 142 }
export const MOMENT_RADIUS = 3.6
/** The radius of the invisible button around a moment. */
export const MOMENT_HIT_RADIUS = 13
/** The smallest distance between two moments, so that their buttons don't overlap. */
const MIN_DISTANCE = 2 * MOMENT_HIT_RADIUS + 2
const THREAD_RADIUS = { min: 4.5, max: 14, scale: 1.45, exponent: 2.2 }

/** All angles are in radians, and grow clockwise. 0 points to the right. */
const FULL_TURN = 2 * Math.PI
const UPWARDS = -Math.PI / 2
const TO_THE_LEFT = Math.PI
/** The angle between two successive positions on the spiral. The golden angle spreads the positions evenly. */
const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))
const SPIRAL_STEPS = 180
const SPIRAL_RADIUS = 7

export interface Point {
  x: number
  y: number
}

export type PlacedThread = ThreadNode & Point & { radius: number }
export type PlacedMoment = MomentNode & Point
type PointWithId = Point & { id: string }

export interface ConnectionMapLayout {
  threads: PlacedThread[]
  moments: PlacedMoment[]
  links: ConnectionLink[]
}

/**
 * Calculates the layout of the map, which shows only the threads with the most moments, and the latest of these
 * moments. Returns null if there are no threads.
 */
export function layoutConnectionMap({ threads, moments, links }: ConnectionGraph): ConnectionMapLayout | null {
  const topThreads = findThreadsWithMostLinks(threads, links)
  if (topThreads.length === 0) return null

  const topThreadIds = new Set(topThreads.map(({ id }) => id))
  const linksOfTopThreads = links.filter(({ source }) => topThreadIds.has(source))
  const latestMomentIds = findLatestMomentIds(moments, linksOfTopThreads)
  const latestMoments = moments.filter(({ id }) => latestMomentIds.has(id))
  const shownLinks = linksOfTopThreads.filter(({ target }) => latestMomentIds.has(target))

  const placedThreads = placeThreadsOnEllipse(topThreads, shownLinks)
  const placedMoments = placeMomentsNearThreads(latestMoments, placedThreads, shownLinks)
  return { threads: placedThreads, moments: spreadMomentNodes(placedMoments), links: shownLinks }
}

function findThreadsWithMostLinks(threads: ThreadNode[], links: ConnectionLink[]): ThreadNode[] {
  const countLinks = createLinkCounter(links)
  const sortedThreads = threads.toSorted((a, b) => countLinks(b) - countLinks(a) || a.id.localeCompare(b.id))
  return sortedThreads.slice(0, MAX_THREADS)
}

function createLinkCounter(links: ConnectionLink[]): (thread: ThreadNode) => number {
  const counts = new Map<string, number>()
  for (const { source } of links) counts.set(source, (counts.get(source) ?? 0) + 1)
  return ({ id }) => counts.get(id) ?? 0
}

function findLatestMomentIds(moments: MomentNode[], links: ConnectionLink[]): Set<string> {
  const dates = new Map<string, string>(moments.map(({ id, date }) => [id, date]))
  const linkedMomentIds = [...new Set(links.map(({ target }) => target))]
  const sortedIds = linkedMomentIds.sort((a, b) => compareStrings(dates.get(a) ?? '', dates.get(b) ?? ''))
  return new Set(sortedIds.slice(-MAX_MOMENTS))
}

function compareStrings(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

/** Puts the first thread at the top of the ellipse, and the others clockwise. A single thread is in the centre. */
function placeThreadsOnEllipse(threads: ThreadNode[], links: ConnectionLink[]): PlacedThread[] {
  const countLinks = createLinkCounter(links)
  const linkCounts = threads.map(countLinks)
  const maxCount = Math.max(...linkCounts)
  const minCount = Math.min(...linkCounts)

  return threads.map((thread, index) => {
    const angle = UPWARDS + (FULL_TURN * index) / threads.length
    const pointOnEllipse = { x: ELLIPSE.x * Math.cos(angle), y: ELLIPSE.y * Math.sin(angle) }
    const position = threads.length === 1 ? CENTRE : pointOnEllipse
    const radius = THREAD_RADIUS.scale * threadNodeRadius(countLinks(thread), maxCount, minCount)
    return { ...thread, ...position, radius }
  })
}

/**
 * Returns the radius of the circle that shows a thread. It grows with `linkCount`. `maxCount` and `minCount` are the
 * largest and the smallest link count of all threads.
 */
export function threadNodeRadius(linkCount: number, maxCount: number, minCount: number): number {
  const areAllEqual = maxCount === minCount
  const relativeSize = areAllEqual ? 0.35 : (Math.log(1 + linkCount) / Math.log(1 + maxCount)) ** THREAD_RADIUS.exponent
  return THREAD_RADIUS.min + relativeSize * (THREAD_RADIUS.max - THREAD_RADIUS.min)
}

function placeMomentsNearThreads(
  moments: MomentNode[],
  threads: PlacedThread[],
  links: ConnectionLink[],
): PlacedMoment[] {
  const threadsById = new Map(threads.map((thread) => [thread.id, thread]))
  return moments.map((moment) => {
    const linksOfMoment = links.filter(({ target }) => target === moment.id)
    const threadsOfMoment = linksOfMoment.flatMap(({ source }) => threadsById.get(source) ?? [])
    return { ...moment, ...findPositionNearThreads(moment.id, threadsOfMoment) }
  })
}

/**
 * Returns a position for a moment, at some distance from the middle of its threads. If it has only one thread, the
 * position is on the side of the thread that faces the centre of the map.
 */
function findPositionNearThreads(momentId: string, threads: Point[]): Point {
  const middle = {
    x: threads.reduce((sum, { x }) => sum + x, 0) / threads.length,
    y: threads.reduce((sum, { y }) => sum + y, 0) / threads.length,
  }
  const randomFraction = seededHashFraction(momentId, 29)
  const hasSingleThread = threads.length === 1
  const angle = hasSingleThread
    ? angleToCentre(middle) + (randomFraction - 0.5) * 0.8 * Math.PI
    : randomFraction * FULL_TURN

  const { min, max } = MOMENT_DISTANCE
  const distance = min + seededHashFraction(momentId, 41) * (max - min)
  return moveWithinBounds(middle, angle, distance)
}

function angleToCentre({ x, y }: Point): number {
  const isInCentre = x === 0 && y === 0
  return isInCentre ? TO_THE_LEFT : Math.atan2(-y, -x)
}

function moveWithinBounds({ x, y }: Point, angle: number, distance: number): Point {
  return {
    x: clamp(x + distance * Math.cos(angle), -MOMENT_BOUNDS.x, MOMENT_BOUNDS.x),
    y: clamp(y + distance * Math.sin(angle), -MOMENT_BOUNDS.y, MOMENT_BOUNDS.y),
  }
}

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))

/** Moves moments apart that are too close to each other to be clicked separately. */
export function spreadMomentNodes<Moment extends PointWithId>(moments: Moment[]): Moment[] {
  const placedMoments: Moment[] = []
  for (const moment of moments) {
    const freePosition = findFreePosition(moment, placedMoments)
    placedMoments.push({ ...moment, ...freePosition })
  }
  return placedMoments
}

/** Searches near the moment first, and then on the whole map. Returns undefined if the map is full. */
function findFreePosition(moment: PointWithId, placedMoments: Point[]): Point | undefined {
  const isFree = ({ x, y }: Point) =>
    placedMoments.every((other) => Math.hypot(other.x - x, other.y - y) >= MIN_DISTANCE)

  for (const position of spiralPositions(moment)) if (isFree(position)) return position
  for (const position of gridPositions()) if (isFree(position)) return position
  return undefined
}

function* spiralPositions(moment: PointWithId): Generator<Point> {
  const startAngle = seededHashFraction(moment.id, 67) * FULL_TURN
  for (let step = 0; step < SPIRAL_STEPS; step++) {
    const angle = startAngle + step * GOLDEN_ANGLE
    const distance = SPIRAL_RADIUS * Math.sqrt(step)
    yield moveWithinBounds(moment, angle, distance)
  }
}

function* gridPositions(): Generator<Point> {
  for (let y = -MOMENT_BOUNDS.y; y <= MOMENT_BOUNDS.y; y += MIN_DISTANCE) {
    for (let x = -MOMENT_BOUNDS.x; x <= MOMENT_BOUNDS.x; x += MIN_DISTANCE) yield { x, y }
  }
}
