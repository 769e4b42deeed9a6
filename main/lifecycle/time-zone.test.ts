import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followTimeZone } from './time-zone.ts'

beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

const inWinter = () => new Date(2027, 0, 4).getTimezoneOffset()

test('the program leaves the zone that it was in for that of the system', () => {
  vi.stubEnv('TZ', undefined)
  const ofSystem = inWinter()
  followTimeZone()
  for (const zone of ['Asia/Tokyo', 'America/Los_Angeles']) {
    process.env.TZ = zone
    vi.advanceTimersByTime(30_000)
    expect(inWinter()).toBe(ofSystem)
  }
})

test('a zone that was set on purpose stays', () => {
  vi.stubEnv('TZ', 'Asia/Tokyo')
  followTimeZone()
  vi.advanceTimersByTime(60_000)
  expect(inWinter()).toBe(-540)
})
