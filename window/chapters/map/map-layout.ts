/**
 * Where everything stands on the map of a month: its threads on an ellipse, its moments between them. Names decide what looks
 * like chance, so the same month always gives the same picture.
 */

import { seededHashFraction } from '../hash.ts'
import type { ConnectionGraph, ConnectionLink, MomentNode, ThreadNode } from './connection-graph.ts'

/** In units of the drawing, whose centre is at 0, 0. */
export const MAP_WIDTH = 900
export const MAP_HEIGHT = 500

const MAX_THREADS = 12
const MAX_MOMENTS = 72
const ELLIPSE = { x: 330, y: 175 }
/** How far moments may lie from the centre. */
const MOMENT_BOUNDS = { x: ELLIPSE.x + 70, y: ELLIPSE.y + 55 }
const MOMENT_DISTANCE = { from: 72, to: 142 }
export const MOMENT_RADIUS = 3.6
/** Of the circle around a moment that answers the pointer. */
export const MOMENT_HIT_RADIUS = 13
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

/** The most connected threads and the latest of their moments. Null when nothing is linked. */
export function layoutConnectionMap({ threads, moments, links }: ConnectionGraph): ConnectionMapLayout | null {
  const counts = countBy(links, ({ source }) => source)
  const topThreads = threads
    .toSorted((a, b) => (counts.get(b.id) ?? 0) - (counts.get(a.id) ?? 0) || a.id.localeCompare(b.id))
    .slice(0, MAX_THREADS)
  if (topThreads.length === 0) return null

  const top = new Set(topThreads.map(({ id }) => id))
  const topLinks = links.filter(({ source }) => top.has(source))
  const latest = latestMoments(moments, topLinks)
  const keptLinks = topLinks.filter(({ target }) => latest.has(target))

  const placedThreads = placeThreads(topThreads, keptLinks)
  const positions = new Map<string, Point>(placedThreads.map((thread) => [thread.id, thread]))
  const placedMoments = moments
    .filter(({ id }) => latest.has(id))
    .map((moment) => {
      const anchors = keptLinks.filter(({ target }) => target === moment.id).map(({ source }) => positions.get(source))
      return { ...moment, ...placeMoment(moment.id, anchors as Point[]) }
    })
  return { threads: placedThreads, moments: spreadMomentNodes(placedMoments), links: keptLinks }
}

function latestMoments(moments: MomentNode[], links: ConnectionLink[]): Set<string> {
  const days = new Map(moments.map(({ id, date }) => [id, date]))
  const dayOf = (id: MomentNode['id']) => days.get(id) ?? ''
  const linked = [...new Set(links.map(({ target }) => target))]
  return new Set(linked.sort((a, b) => compare(dayOf(a), dayOf(b))).slice(-MAX_MOMENTS))
}

/** The first at the top, the others clockwise. */
function placeThreads(threads: ThreadNode[], links: ConnectionLink[]): PlacedThread[] {
  const degrees = countBy(links, ({ source }) => source)
  const all = threads.map(({ id }) => degrees.get(id) ?? 0)
  const [min, max] = [Math.min(...all), Math.max(...all)]
  return threads.map((thread, index) => {
    const angle = -Math.PI / 2 + (2 * Math.PI * index) / threads.length
    const place = threads.length === 1 ? { x: 0, y: 0 } : ellipsePoint(angle)
    return {
      ...thread,
      ...place,
      radius: THREAD_RADIUS.scale * threadNodeRadius(degrees.get(thread.id) ?? 0, max, min),
    }
  })
}

const ellipsePoint = (angle: number) => ({ x: ELLIPSE.x * Math.cos(angle), y: ELLIPSE.y * Math.sin(angle) })

export function threadNodeRadius(value: number, max: number, min: number): number {
  const share = max === min ? 0.35 : (Math.log(1 + value) / Math.log(1 + max)) ** THREAD_RADIUS.exponent
  return THREAD_RADIUS.min + share * (THREAD_RADIUS.max - THREAD_RADIUS.min)
}

/** Around the middle of its threads; with only one, on the side of the centre. */
function placeMoment(id: string, anchors: Point[]): Point {
  const origin = {
    x: anchors.reduce((sum, { x }) => sum + x, 0) / anchors.length,
    y: anchors.reduce((sum, { y }) => sum + y, 0) / anchors.length,
  }
  const chance = seededHashFraction(id, 29)
  const inwards = origin.x === 0 && origin.y === 0 ? Math.PI : Math.atan2(-origin.y, -origin.x)
  const angle = anchors.length === 1 ? inwards + (chance - 0.5) * 0.8 * Math.PI : chance * 2 * Math.PI
  const distance = MOMENT_DISTANCE.from + seededHashFraction(id, 41) * (MOMENT_DISTANCE.to - MOMENT_DISTANCE.from)
  return stepFrom(origin, angle, distance)
}

/** As far as the bounds allow. */
function stepFrom({ x, y }: Point, angle: number, distance: number): Point {
  return {
    x: clamp(x + distance * Math.cos(angle), MOMENT_BOUNDS.x),
    y: clamp(y + distance * Math.sin(angle), MOMENT_BOUNDS.y),
  }
}

const clamp = (value: number, bound: number) => Math.min(bound, Math.max(-bound, value))

/** Moves moments apart, so that the pointer can tell them from each other. */
export function spreadMomentNodes<Moment extends Point & { id: string }>(moments: Moment[]): Moment[] {
  const placed: Moment[] = []
  for (const moment of moments) placed.push({ ...moment, ...findFreePlace(moment, placed) })
  return placed
}

/** Nothing once the whole picture is full. */
function findFreePlace(moment: Point & { id: string }, placed: Point[]): Point | undefined {
  const isFree = ({ x, y }: Point) => placed.every((other) => Math.hypot(other.x - x, other.y - y) >= MIN_DISTANCE)
  for (const places of [spiral(moment), grid()]) {
    for (const place of places) if (isFree(place)) return place
  }
}

function* spiral(moment: Point & { id: string }): Generator<Point> {
  const start = seededHashFraction(moment.id, 67) * 2 * Math.PI
  for (let step = 0; step < SPIRAL_STEPS; step++) {
    yield stepFrom(moment, start + step * GOLDEN_ANGLE, SPIRAL_RADIUS * Math.sqrt(step))
  }
}

function* grid(): Generator<Point> {
  for (let y = -MOMENT_BOUNDS.y; y <= MOMENT_BOUNDS.y; y += MIN_DISTANCE) {
    for (let x = -MOMENT_BOUNDS.x; x <= MOMENT_BOUNDS.x; x += MIN_DISTANCE) yield { x, y }
  }
}

function countBy<Item, Key>(items: Item[], keyOf: (item: Item) => Key): Map<Key, number> {
  const counts = new Map<Key, number>()
  for (const item of items) counts.set(keyOf(item), (counts.get(keyOf(item)) ?? 0) + 1)
  return counts
}

const compare = (a: string, b: string) => (a === b ? 0 : a < b ? -1 : 1)
