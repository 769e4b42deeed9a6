import { setTimeout as wait } from 'node:timers/promises'
import { checkpointLongLog } from '#main/db-ops/database-maintenance.ts'

/**
 * A measured value and its budget. To measure something else, add a file `bench/<subject>.ts` that exports a function
 * `measure`, which returns a list of measurements. `npm run bench` runs all these files, and `npm run bench <subject>`
 * only one of them.
 */
export type Measurement = {
  what: string
  budget: number
  /** A time to compare with, in milliseconds, such as that of the library call that does most of the work. */
  baseline?: number
} & ({ ms: number } | { megabytes: number })

/** Returns the median time of several runs, in milliseconds. `before` prepares each run and isn't measured. */
export function medianTime(
  run: () => void,
  { runs = 15, before }: { runs?: number; before?: () => void } = {},
): number {
  const times = Array.from({ length: runs }, () => {
    before?.()
    const start = performance.now()
    run()
    return performance.now() - start
  })
  return median(times)
}

/** Measures writes to the journal. Between them, SQLite's log is emptied, as the real program does when it is idle. */
export const medianWriteTime = (write: () => void) => medianTime(write, { before: checkpointLongLog })

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] as number
}

/**
 * Measures how long asynchronous work takes, and for how long it blocks this process at most. Both are in milliseconds.
 */
export async function measureAsync(work: () => Promise<unknown>): Promise<{ ms: number; blockedMs: number }> {
  let blockedMs = 0
  let lastCheck = performance.now()
  const checkDelay = () => {
    const now = performance.now()
    blockedMs = Math.max(blockedMs, now - lastCheck)
    lastCheck = now
  }
  const timer = setInterval(checkDelay, 1)
  await wait(5)
  blockedMs = 0
  const startedAt = performance.now()
  await work()
  const ms = performance.now() - startedAt
  await wait(2)
  clearInterval(timer)
  return { ms, blockedMs }
}
