import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followSystemTimeZone } from './time-zone.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

const getWinterOffset = () => new Date(2027, 0, 4).getTimezoneOffset()

test('the program changes to the time zone of the system', () => {
  vi.stubEnv('TZ', undefined)
  const systemOffset = getWinterOffset()
  followSystemTimeZone()
  for (const zone of ['Asia/Tokyo', 'America/Los_Angeles']) {
    process.env.TZ = zone
    vi.advanceTimersByTime(30_000)
    expect(getWinterOffset()).toBe(systemOffset)
  }
})

test('a time zone that the user has set stays', () => {
  vi.stubEnv('TZ', 'Asia/Tokyo')
  followSystemTimeZone()
  vi.advanceTimersByTime(60_000)
  expect(getWinterOffset()).toBe(-540)
})
