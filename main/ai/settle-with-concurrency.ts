import { isAiBatchBlockingError } from '#services/ai/errors.ts'

/**
 * Runs the task for every item, at most `concurrency` at a time, and returns the outcomes in the order of the items. A
 * failed task doesn't stop the others, except for a rate limit: then no more tasks are started, and the rate limit
 * error is thrown.
 */
export async function settleWithConcurrency<Item, Result>(
  items: Item[],
  concurrency: number,
  task: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const outcomes: PromiseSettledResult<Result>[] = []
  const remainingItems = items.entries()
  let rateLimitError: unknown
  // All workers share the iterator, so each item is taken only once.
  const runWorker = async () => {
    for (const [index, item] of remainingItems) {
      if (rateLimitError) return
      const [outcome] = await Promise.allSettled([task(item)])
      outcomes[index] = outcome
      const isRateLimited = outcome.status === 'rejected' && isAiBatchBlockingError(outcome.reason)
      if (isRateLimited) rateLimitError = outcome.reason
    }
  }
  const workerCount = Math.min(concurrency, items.length)
  await Promise.all(Array.from({ length: workerCount }, runWorker))
  if (rateLimitError) throw rateLimitError
  return outcomes
}
