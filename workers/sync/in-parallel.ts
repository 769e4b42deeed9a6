/** Calls `work` for each item, in their order and for up to `atOnce` at a time. After a failure, it starts no more. */
export async function inParallel<Item>(items: Item[], atOnce: number, work: (item: Item) => Promise<unknown>) {
  const remaining = createSharedIterator(items)
  const worker = async () => {
    for (const item of remaining) await work(item)
  }
  await Promise.all(Array.from({ length: atOnce }, worker))
}

/** Unlike an array's iterator, a generator ends for all loops that share it as soon as one of them throws. */
function* createSharedIterator<Item>(items: Item[]) {
  yield* items
}
