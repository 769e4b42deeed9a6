import { setTimeout as wait } from 'node:timers/promises'
import { checkpointLongLog } from '#main/db-ops/database-maintenance.ts'

/**
 * To measure another thing, add a file `bench/<thing>.ts` that exports `figures`, a function which answers a list of these
 * (or a promise of it). `npm run bench` finds it by itself; `npm run bench <thing>` runs only that one.
 */
export type Figure = {
  what: string
  budget: number
  /** The library's own call that does the least of this. */
  bare?: number
} & ({ ms: number } | { megabytes: number })

/** The median time of several runs, in milliseconds. `before` prepares each run and is not counted. */
export function time(run: () => void, { runs = 15, before }: { runs?: number; before?: () => void } = {}): number {
  const times = Array.from({ length: runs }, () => {
    before?.()
    const start = performance.now()
    run()
    return performance.now() - start
  })
  return median(times)
}

/** The same for a write to the journal, between two of which the program has time to tidy up. */
export const timeWrite = (write: () => void) => time(write, { before: checkpointLongLog })

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] as number
}

/** How long the work took, and the longest time in which nothing else could run. */
export async function watched(work: () => Promise<unknown>): Promise<{ ms: number; held: number }> {
  let held = 0
  let last = performance.now()
  const look = () => {
    const now = performance.now()
    held = Math.max(held, now - last)
    last = now
  }
  const watching = setInterval(look, 1)
  await wait(5)
  held = 0
  const startedAt = performance.now()
  await work()
  const ms = performance.now() - startedAt
  await wait(2)
  clearInterval(watching)
  return { ms, held }
}
