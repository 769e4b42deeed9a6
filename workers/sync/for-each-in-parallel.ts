/**
 * Calls `work` for each item, for up to `atOnce` items at the same time. If one call fails, this throws its error, and
 * no further calls are started.
 */
export async function forEachInParallel<Item>(items: Item[], atOnce: number, work: (item: Item) => Promise<unknown>) {
  const remainingItems = createSharedIterator(items)
  const workThroughItems = async () => {
    for (const item of remainingItems) await work(item)
  }
  await Promise.all(Array.from({ length: atOnce }, workThroughItems))
}

/**
 * Several loops can share this iterator, so that each gets different items. As soon as one loop throws, the iterator
 * ends for all loops. An array's own iterator would go on.
 */
function* createSharedIterator<Item>(items: Item[]) {
  yield* items
}
