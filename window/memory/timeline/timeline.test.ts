import { expect, test } from 'vitest'
import { activityWave, sumActivityByBucket } from './activity-wave.ts'
import { dayIndexOf } from './day-index.ts'
import { buildTimelineItems } from './items.ts'
import { layoutTimeline } from './layout.ts'
import { timelineScale } from './scale.ts'
import { timelineTicks } from './ticks.ts'

type Significance = 'high' | 'medium' | 'low'

const moment = (id: string, date: string, significance: Significance = 'low') => {
  return { id, name: id, date, updated_at: '', significance }
}

/** One moment in each week of two years. */
const weeklyMoments = Array.from({ length: 104 }, (_, week) => {
  return moment(`week ${week}`, new Date(Date.UTC(2024, 0, 1 + 7 * week)).toISOString().slice(0, 10))
})

function createTimeline(
  moments: ReturnType<typeof moment>[],
  { width = 1000, height = 600, zoom = 0, keys = [] as string[] } = {},
) {
  const items = buildTimelineItems(moments, new Set(keys))
  const [first, last] = [items.dated[0]?.day ?? 0, items.dated.at(-1)?.day ?? 0]
  const scale = timelineScale(first, last, width, zoom)
  return { items, scale, ...layoutTimeline(items, scale, zoom, height) }
}

test('places a moment without a valid date on the day of its last change, or lists it as undated', () => {
  const changed = { ...moment('changed', 'soon'), updated_at: '2024-03-05T23:00:00.000Z' }
  const { dated, undated } = buildTimelineItems([moment('none', ''), changed], new Set())
  expect(dated.map(({ id, day }) => [id, day])).toEqual([['changed', dayIndexOf('2024-03-05')]])
  expect(undated.map(({ id }) => id)).toEqual(['none'])
})

test('shows only key moments as cards at zoom 0, or the latest of the most significant moments if there are none', () => {
  const cards = (keys: string[]) =>
    createTimeline([moment('a', '2024-01-01', 'high'), moment('b', '2024-06-01', 'high'), ...weeklyMoments], { keys })
      .cards
  expect(cards(['week 20', 'week 80']).map(({ item }) => item.id)).toEqual(['week 20', 'week 80'])
  expect(cards([]).map(({ item }) => item.id)).toEqual(['b'])
})

test('shows every card completely at zoom 1, and never lets cards overlap', () => {
  const { cards, scale } = createTimeline(weeklyMoments, { zoom: 1 })
  expect(cards).toHaveLength(weeklyMoments.length)
  expect(cards.every(({ opacity }) => opacity === 1)).toBe(true)

  const crowded = createTimeline(weeklyMoments, { zoom: 0.5 }).cards
  expect(crowded.length).toBeGreaterThan(5)
  for (const [index, card] of crowded.entries()) {
    const next = crowded.slice(index + 1).find(({ side }) => side === card.side)
    if (next) expect(next.left - card.left).toBeGreaterThanOrEqual(scale.cardWidth)
  }
})

test.each([
  [183, []],
  [200, ['top']],
  [208, ['top', 'bottom']],
])('a timeline with a height of %i px has space for cards at %j', (height, sides) => {
  const { cards } = createTimeline(weeklyMoments, { height, keys: ['week 10', 'week 90'] })
  expect([...new Set(cards.map(({ side }) => side))]).toEqual(sides)
})

test('moments that are close together share a marker', () => {
  const { markers } = createTimeline([moment('a', '2024-01-01'), moment('b', '2024-01-11'), moment('c', '2025-01-01')])
  expect(markers.map(({ items }) => items.map(({ id }) => id))).toEqual([['a', 'b'], ['c']])
  expect(markers[0]?.x).toBe(((markers[0]?.firstX ?? 0) + (markers[0]?.lastX ?? 0)) / 2)
})

test.each([
  ['30 years', '1994-01-01', 0, ['1995', '2000', '2005', '2010', '2015', '2020']],
  ['two months', '2023-11-01', 0, ['Nov 13', 'Nov 27', 'Dec 11', 'Dec 25']],
])('shows dates for %s that do not overlap', (_case, start, zoom, labels) => {
  const { scale } = createTimeline([moment('a', start), moment('b', '2024-01-01')], { width: 800, zoom })
  const ticks = timelineTicks(scale, 0)
  expect(ticks.map(({ label }) => label)).toEqual(expect.arrayContaining(labels))
  for (const [index, { x }] of ticks.entries()) expect(x - (ticks[index - 1]?.x ?? -100)).toBeGreaterThan(80)
})

test('draws the activity band high where there are many moments, and flat where there are none', () => {
  const { items, scale } = createTimeline([...weeklyMoments.slice(0, 20), moment('late', '2026-01-01')])
  const outline = activityWave(sumActivityByBucket(items.dated, scale), 0, scale.width)
  const heights = [...outline.matchAll(/([\d.]+)px ([\d.]+)%/g)].map(([, x, y]) => [Number(x), 50 - Number(y)] as const)
  const highestBetween = (from: number, to: number) =>
    Math.max(...heights.filter(([x]) => x >= from && x <= to).map(([, y]) => y))
  expect(highestBetween(150, 300)).toBeGreaterThan(20)
  expect(highestBetween(400, 700)).toBe(Number.NEGATIVE_INFINITY) // the outline has no points there
  expect(highestBetween(800, 900)).toBeGreaterThan(5)
  expect(highestBetween(800, 900)).toBeLessThan(15)
})
