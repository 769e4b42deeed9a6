import type { Switches } from './switches.ts'

/** The server's clock. Tests can set it to another time than this machine's clock. */
export interface Clock {
  nowInSeconds(): number
  now(): Date
}

export function createClock(switches: Switches): Clock {
  const nowInMs = () => Date.now() + switches.clockOffsetSeconds * 1000
  return { nowInSeconds: () => nowInMs() / 1000, now: () => new Date(nowInMs()) }
}
