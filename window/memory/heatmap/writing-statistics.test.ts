import { expect, test } from 'vitest'
import { countWritingStreak, formatShareOfWrittenDays } from './writing-statistics.ts'

const today = new Date(2026, 2, 30, 9) // summer time began on the day before

test.each([
  ['no entry today yet', ['2026-03-29', '2026-03-28'], 2],
  ['a day without an entry', ['2026-03-30', '2026-03-28'], 1],
  ['the change to summer time', ['2026-03-30', '2026-03-29', '2026-03-28'], 3],
  ['no entry today or yesterday', ['2026-03-28'], 0],
])('counts a streak with %s', (_case, days, streak) => {
  expect(countWritingStreak(new Set(days), today)).toBe(streak)
})

test.each([
  [73, 2025, '20.0%'],
  [89, 2026, '100.0%'],
  [366, 2024, '100.0%'],
  [0, 2026, '0.0%'],
])('%i days with an entry in %i are %s', (count, year, share) => {
  expect(formatShareOfWrittenDays(count, year, today)).toBe(share)
})
