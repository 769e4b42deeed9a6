import type { Switches } from './switches.ts'

/** The server's clock, which a test may set apart from this machine's. */
export interface Clock {
  seconds(): number
  date(): Date
}

export function createClock(switches: Switches): Clock {
  const now = () => Date.now() + switches.clockOffsetSeconds * 1000
  return { seconds: () => now() / 1000, date: () => new Date(now()) }
}
