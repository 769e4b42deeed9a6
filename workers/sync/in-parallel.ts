/** Works on several things at a time, begun in their order. The first failure ends it. */
export async function inParallel<Thing>(things: Thing[], atOnce: number, work: (thing: Thing) => Promise<unknown>) {
  const waiting = oneByOne(things)
  const worker = async () => {
    for (const thing of waiting) await work(thing)
  }
  await Promise.all(Array.from({ length: atOnce }, worker))
}

/** Unlike a list's own iterator, this one ends for everybody when one loop over it breaks off. */
function* oneByOne<Thing>(things: Thing[]) {
  yield* things
}
