import { setTimeout as wait } from 'node:timers/promises'
import { checkpointLongWal } from '#main/db-ops/database-maintenance.ts'

/**
 * A measured value and its budget. To measure something else, write a function that returns a list of measurements, and
 * add it to the benchmarks in `run.ts`.
 */
export type Measurement = {
  what: string
  budget: number
  /** A time in milliseconds to compare with, such as the time of the library call that does most of the work. */
  baseline?: number
} & ({ ms: number } | { megabytes: number })

interface RunOptions {
  runs?: number
  before?: () => void
}

/** Returns the median time of several runs, in milliseconds. `before` prepares each run and isn't measured. */
export function medianTime(run: () => void, { runs = 15, before }: RunOptions = {}): number {
  const times = Array.from({ length: runs }, () => {
    before?.()
    const start = performance.now()
    run()
    return performance.now() - start
  })
  return median(times)
}

/** Measures writes to the journal. Between them, SQLite's log is emptied, as the real program does when it is idle. */
export const medianWriteTime = (write: () => void) => medianTime(write, { before: checkpointLongWal })

export function median(values: number[]): number {
  const sortedValues = values.toSorted((a, b) => a - b)
  return sortedValues[Math.floor(values.length / 2)] as number
}

/**
 * Measures how long asynchronous work takes, and the longest time for which it blocks this process. Returns the medians
 * of several runs, in milliseconds. `before` prepares each run and isn't measured.
 */
export async function measureAsync(
  work: () => Promise<unknown>,
  { runs = 1, before }: RunOptions = {},
): Promise<{ ms: number; blockedMs: number }> {
  const results: { ms: number; blockedMs: number }[] = []
  for (let run = 0; run < runs; run++) {
    before?.()
    results.push(await measureAsyncOnce(work))
  }
  return { ms: median(results.map(({ ms }) => ms)), blockedMs: median(results.map(({ blockedMs }) => blockedMs)) }
}

async function measureAsyncOnce(work: () => Promise<unknown>): Promise<{ ms: number; blockedMs: number }> {
  const stopMeasuring = await startMeasuringLongestBlock()
  const startedAt = performance.now()
  await work()
  const ms = performance.now() - startedAt
  return { ms, blockedMs: await stopMeasuring() }
}

/**
 * Starts to measure the longest time for which this process is blocked. The returned function ends the measurement, and
 * returns that time in milliseconds.
 */
async function startMeasuringLongestBlock(): Promise<() => Promise<number>> {
  let longestMs = 0
  let lastCheck = performance.now()
  // This timer should fire every millisecond. If it is late, something has blocked the process.
  const timer = setInterval(() => {
    const now = performance.now()
    longestMs = Math.max(longestMs, now - lastCheck)
    lastCheck = now
  }, 1)
  await wait(5)
  longestMs = 0 // ignore what has blocked the process until now
  return async () => {
    await wait(2) // until the timer has fired after the last block
    clearInterval(timer)
    return longestMs
  }
}

export async function medianOfRuns(runs: number, measureOnce: () => Promise<number>): Promise<number> {
  const results: number[] = []
  for (let run = 0; run < runs; run++) results.push(await measureOnce())
  return median(results)
}
