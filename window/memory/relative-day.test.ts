import { subDays } from 'date-fns'
import { expect, test } from 'vitest'
import { formatRelativeDay } from './relative-day.ts'

test.each([
  [-1, 'today'],
  [0, 'today'],
  [1, 'yesterday'],
  [29, '29 days ago'],
  [30, '1 month ago'],
  [45, '2 months ago'],
  [345, '1 year ago'],
  [3650, '10 years ago'],
])('calls a date %i days ago "%s"', (days, text) => {
  expect(formatRelativeDay(subDays(new Date(), days))).toBe(text)
})
