/** Runs `task` once at a time. However often it is asked for meanwhile, it runs once more afterwards. */
export function singleFlight(task: () => Promise<void>): () => Promise<void> {
  let running = false
  let askedAgain = false
  return async () => {
    askedAgain = true
    if (running) return
    running = true
    try {
      while (askedAgain) {
        askedAgain = false
        await task()
      }
    } finally {
      running = false
    }
  }
}
