import { afterEach, expect, test, vi } from 'vitest'
import { getLocalMonthKey, getMonthDateBounds, isCompletedMonth } from './month-key.ts'

afterEach(() => vi.unstubAllEnvs())

test.each([
  ['Pacific/Kiritimati', '2027-01', true],
  ['America/Los_Angeles', '2026-12', false],
])('in %s, the month is %s when the new year begins in London', (timeZone, month, isDecemberOver) => {
  vi.stubEnv('TZ', timeZone)
  const newYear = new Date('2027-01-01T00:00:00Z')
  expect(getLocalMonthKey(newYear)).toBe(month)
  expect(isCompletedMonth('2026-12', newYear)).toBe(isDecemberOver)
  expect(isCompletedMonth('2026-11', newYear)).toBe(true)
})

test.each(['2026-13', '2026-00', '2026-1', '2027-02', '', null])('%j is not a completed month', (month) => {
  expect(isCompletedMonth(month, new Date(2027, 1, 1))).toBe(false)
})

test('returns the last day of months with different lengths', () => {
  expect(getMonthDateBounds('2024-02')).toEqual({ fromDate: '2024-02-01', toDate: '2024-02-29' })
  expect(getMonthDateBounds('2023-02').toDate).toBe('2023-02-28')
  expect(getMonthDateBounds('2023-12').toDate).toBe('2023-12-31')
  expect(() => getMonthDateBounds('2024-13')).toThrow('Invalid month key: 2024-13')
})
