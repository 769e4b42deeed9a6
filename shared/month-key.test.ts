import { afterEach, expect, test, vi } from 'vitest'
import { getLocalMonthKey, isCompletedMonth } from './month-key.ts'

afterEach(() => vi.unstubAllEnvs())

test.each([
  ['Pacific/Kiritimati', '2027-01', true],
  ['America/Los_Angeles', '2026-12', false],
])('in %s it is %s when the year turns in London', (timeZone, month, isDecemberOver) => {
  vi.stubEnv('TZ', timeZone)
  const newYear = new Date('2027-01-01T00:00:00Z')
  expect(getLocalMonthKey(newYear)).toBe(month)
  expect(isCompletedMonth('2026-12', newYear)).toBe(isDecemberOver)
  expect(isCompletedMonth('2026-11', newYear)).toBe(true)
})

test.each(['2026-13', '2026-00', '2026-1', '2027-02', '', null])('%j is no month that is over', (month) => {
  expect(isCompletedMonth(month, new Date(2027, 1, 1))).toBe(false)
})
