/*
 * Checks the map layout with generated graphs, from a single moment to a month with more threads
 * and moments than the map shows. `createGraph` numbers the nodes, and a callback decides which
 * threads each moment belongs to. Because positions are derived from ids, the tests mostly check
 * limits, such as distances and edges, instead of exact coordinates. `spreadMomentNodes` is also
 * tested alone, with more nodes than it can separate.
 */
import { expect, test } from 'vitest'
import type { ConnectionGraph, MomentNode, ThreadNode } from './connection-graph.ts'
import { layoutConnectionMap, type Point, spreadMomentNodes } from './map-layout.ts'

/**
 * Pads single digits, as dates need it. Numbers from 100 on keep their three digits.
 */
const toTwoDigits = (value: number) => String(value).padStart(2, '0')
const createThread = (index: number): ThreadNode => ({
  id: `s-${toTwoDigits(index)}`,
  type: 'thread',
  rawId: '',
  label: '',
})
/**
 * Four moments share a day: 0 to 3 fall on September 1, and 119 falls on 1 + 29 = September 30.
 * More than 120 moments would give invalid dates.
 */
const createMoment = (index: number): MomentNode => {
  return {
    id: `l-${toTwoDigits(index)}`,
    type: 'moment',
    rawId: '',
    label: '',
    date: `2026-09-${toTwoDigits(1 + Math.floor(index / 4))}`,
  }
}

/** Creates a graph with moments in the order of their days. `getThreadIndexes` returns the threads of a moment. */
function createGraph(
  momentCount: number,
  threadCount: number,
  getThreadIndexes: (moment: number) => number[],
): ConnectionGraph {
  const moments = Array.from({ length: momentCount }, (_, index) => createMoment(index))
  return {
    threads: Array.from({ length: threadCount }, (_, index) => createThread(index)),
    moments,
    links: moments.flatMap(({ id: target }, index) =>
      getThreadIndexes(index).map((threadIndex) => ({ source: createThread(threadIndex).id, target })),
    ),
  }
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

test('puts a single thread into the middle, and its moments to the left', () => {
  const map = layoutConnectionMap(createGraph(1, 1, () => [0]))
  const [placedMoment] = map?.moments ?? []
  expect(map?.threads).toMatchObject([{ x: 0, y: 0, radius: expect.closeTo(11.34625) }])
  if (!placedMoment) throw new Error('The map has no moment')
  expect(distance(placedMoment, { x: 0, y: 0 })).toBeGreaterThanOrEqual(72)
  expect(distance(placedMoment, { x: 0, y: 0 })).toBeLessThanOrEqual(142)
  // The negated x makes the angle 0 for a moment exactly to the left. The limit allows 72 degrees
  // above or below that.
  expect(Math.abs(Math.atan2(placedMoment.y, -placedMoment.x))).toBeLessThanOrEqual(0.4 * Math.PI)
})

test('shows the twelve threads with the most moments, and their latest 72 moments without overlaps', () => {
  // Thread 13 has the most moments, but only the oldest ones. Threads 11 and 12 only have the last moment.
  const getThreadIndexes = (index: number) => (index < 25 ? [13] : index === 119 ? [9, 11, 12] : [index % 11])
  const map = layoutConnectionMap(createGraph(120, 14, getThreadIndexes))
  // Thread 13 has 25 moments. Threads 3 to 8 have 9 each from the remainder, and thread 9 has 8
  // plus the last moment. Threads 0, 1, 2 and 10 have 8. Equal counts are ordered by id, and
  // threads 11 and 12, with one moment each, are left out.
  expect(map?.threads.map(({ id }) => id)).toEqual(
    [13, 3, 4, 5, 6, 7, 8, 9, 0, 1, 2, 10].map((n) => `s-${toTwoDigits(n)}`),
  )
  expect(map?.threads[0]).toMatchObject({ y: -175, radius: expect.closeTo(6.525) })
  // The first thread is at the top, so the fourth of twelve is a quarter turn further, at the
  // right.
  expect(map?.threads[3]).toMatchObject({ x: 330 })
  const moments = map?.moments ?? []
  expect(moments).toHaveLength(72)
  for (const [index, moment] of moments.entries()) {
    // Compares each pair once, since the inner loop starts after the current moment.
    for (const other of moments.slice(index + 1)) expect(distance(moment, other)).toBeGreaterThanOrEqual(28)
    expect(Math.abs(moment.x) <= 400 && Math.abs(moment.y) <= 230).toBe(true)
  }
})

test('moves moments with the same position apart, until the map is full', () => {
  // All nodes start in the same corner, at the limits that the previous test checks, so there is
  // room just towards the inside.
  const crowdedMoments = Array.from({ length: 500 }, (_, index) => ({ id: `l-${index}`, x: 400, y: 230 }))
  const spreadMoments = spreadMomentNodes(crowdedMoments)
  expect(new Set(spreadMoments.slice(0, 400).map(({ x, y }) => `${x} ${y}`)).size).toBe(400)
  // When no free place is left, a node keeps its position instead of being dropped or moved
  // outside.
  expect(spreadMoments[499]).toMatchObject({ x: 400, y: 230 })
})

// `ConnectionMap` relies on this null to render nothing.
test('returns null if the month has no links', () =>
  expect(layoutConnectionMap({ threads: [], moments: [], links: [] })).toBeNull())
