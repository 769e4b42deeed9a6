import { expect, test } from 'vitest'
import type { ConnectionGraph, MomentNode, ThreadNode } from './connection-graph.ts'
import { layoutConnectionMap, type Point, spreadMomentNodes } from './map-layout.ts'

const two = (number: number) => String(number).padStart(2, '0')
const thread = (index: number): ThreadNode => ({ id: `s-${two(index)}`, type: 'thread', rawId: '', label: '' })
const moment = (index: number): MomentNode => {
  return {
    id: `l-${two(index)}`,
    type: 'moment',
    rawId: '',
    label: '',
    date: `2026-09-${two(1 + Math.floor(index / 4))}`,
  }
}

/** Moments in the order of their days; `threadsOf` tells the threads of each by their numbers. */
function graphOf(momentCount: number, threadCount: number, threadsOf: (moment: number) => number[]): ConnectionGraph {
  const moments = Array.from({ length: momentCount }, (_, index) => moment(index))
  return {
    threads: Array.from({ length: threadCount }, (_, index) => thread(index)),
    moments,
    links: moments.flatMap(({ id: target }, index) =>
      threadsOf(index).map((number) => ({ source: thread(number).id, target })),
    ),
  }
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)

test('a single thread stands in the middle, its moments on the left', () => {
  const map = layoutConnectionMap(graphOf(1, 1, () => [0]))
  const [placed] = map?.moments ?? []
  expect(map?.threads).toMatchObject([{ x: 0, y: 0, radius: expect.closeTo(11.34625) }])
  if (!placed) throw new Error('The map has no moment')
  expect(distance(placed, { x: 0, y: 0 })).toBeGreaterThanOrEqual(72)
  expect(distance(placed, { x: 0, y: 0 })).toBeLessThanOrEqual(142)
  expect(Math.abs(Math.atan2(placed.y, -placed.x))).toBeLessThanOrEqual(0.4 * Math.PI)
})

test('twelve threads with the most moments and the latest 72 moments are shown, none upon another', () => {
  // Thread 13 has only the oldest moments, but the most; 11 and 12 have only a share in the last one.
  const threadsOf = (index: number) => (index < 25 ? [13] : index === 119 ? [9, 11, 12] : [index % 11])
  const map = layoutConnectionMap(graphOf(120, 14, threadsOf))
  expect(map?.threads.map(({ id }) => id)).toEqual([13, 3, 4, 5, 6, 7, 8, 9, 0, 1, 2, 10].map((n) => `s-${two(n)}`))
  expect(map?.threads[0]).toMatchObject({ y: -175, radius: expect.closeTo(6.525) })
  expect(map?.threads[3]).toMatchObject({ x: 330 })
  const moments = map?.moments ?? []
  expect(moments).toHaveLength(72)
  for (const [index, one] of moments.entries()) {
    for (const other of moments.slice(index + 1)) expect(distance(one, other)).toBeGreaterThanOrEqual(28)
    expect(Math.abs(one.x) <= 400 && Math.abs(one.y) <= 230).toBe(true)
  }
})

test('moments on one place find others, as long as there are any', () => {
  const crowd = Array.from({ length: 500 }, (_, index) => ({ id: `l-${index}`, x: 400, y: 230 }))
  const spread = spreadMomentNodes(crowd)
  expect(new Set(spread.slice(0, 400).map(({ x, y }) => `${x} ${y}`)).size).toBe(400)
  expect(spread[499]).toMatchObject({ x: 400, y: 230 })
})

test('nothing linked, no map', () => expect(layoutConnectionMap({ threads: [], moments: [], links: [] })).toBeNull())
