import { isAiBatchBlockingError } from '#services/ai/errors.ts'

/**
 * Runs the task on every item, a few at a time, and answers how each ended. Only a rate limit ends it early: no further item
 * is begun, and the limit is thrown.
 */
export async function settleWithConcurrency<Item, Result>(
  items: Item[],
  concurrency: number,
  task: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const outcomes: PromiseSettledResult<Result>[] = []
  const waiting = items.entries()
  let blocking: { error: unknown } | undefined
  const work = async () => {
    for (const [index, item] of waiting) {
      const [outcome] = await Promise.allSettled([task(item)])
      outcomes[index] = outcome
      if (outcome.status === 'rejected' && isAiBatchBlockingError(outcome.reason)) blocking = { error: outcome.reason }
      if (blocking) return
    }
  }
  await Promise.all(Array.from({ length: Math.min(concurrency, items.length) }, work))
  if (blocking) throw blocking.error
  return outcomes
}
