import { expect, test } from 'vitest'
import { countStreak, shareOfDays } from './writing-statistics.ts'

const today = new Date(2026, 2, 30, 9) // the clocks were changed in the night before

test.each([
  ['today not yet written', ['2026-03-29', '2026-03-28'], 2],
  ['a gap', ['2026-03-30', '2026-03-28'], 1],
  ['across the change of the clocks', ['2026-03-30', '2026-03-29', '2026-03-28'], 3],
  ['neither today nor yesterday', ['2026-03-28'], 0],
])('a streak with %s', (_case, days, streak) => {
  expect(countStreak(new Set(days), today)).toBe(streak)
})

test.each([
  [73, 2025, '20.0%'],
  [89, 2026, '100.0%'],
  [366, 2024, '100.0%'],
  [0, 2026, '0.0%'],
])('%i days of %i are %s', (count, year, share) => {
  expect(shareOfDays(count, year, today)).toBe(share)
})
