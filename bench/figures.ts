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

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] as number
}
