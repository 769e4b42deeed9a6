/**
 * Returns a function that runs `task`, but never twice at the same time. If it is called while `task` is running,
 * `task` runs once more afterwards, however many calls there were.
 */
export function coalesceCalls(task: () => Promise<void>): () => Promise<void> {
  let isRunning = false
  let isRequested = false
  return async () => {
    isRequested = true
    if (isRunning) return
    isRunning = true
    try {
      while (isRequested) {
        isRequested = false
        await task()
      }
    } finally {
      isRunning = false
    }
  }
}
