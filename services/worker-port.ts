// The connection of a worker process to the main process. The other side is `startWorker` in `shell/workers.ts`.

interface WorkerPort<ToMain = unknown, FromMain = unknown> {
  /** Sends any data that can be cloned, including bytes. */
  postMessage(message: ToMain): void
  /** Adds a listener. The first one also gets the messages that arrived before it was added. */
  onMessage(listener: (message: FromMain) => void): void
  /** Ends the process as soon as all its messages have been sent. */
  exit(code: number): void
}

/** Returns the connection to the main process, or null if this program was not started as a worker. */
export function openWorkerPort<ToMain = unknown, FromMain = unknown>(): WorkerPort<ToMain, FromMain> | null {
  if (!process.send) return null
  // Exit when the main process ends, even if it crashes. Otherwise the worker would keep the journal's key in memory.
  process.on('disconnect', () => process.exit())
  // Ignore SIGUSR1. It would start Node.js's debugger, through which every user of this machine could read the memory.
  process.on('SIGUSR1', () => {})

  let unsentCount = 0
  let exitCode: number | undefined
  const exitWhenSent = () => {
    if (exitCode !== undefined && unsentCount === 0) process.exit(exitCode)
  }
  return {
    postMessage: (message) => {
      unsentCount++
      process.send?.(message, undefined, undefined, () => {
        unsentCount--
        exitWhenSent()
      })
    },
    onMessage: (listener) => process.on('message', (message) => listener(message as FromMain)),
    exit: (code) => {
      exitCode = code
      setImmediate(exitWhenSent)
    },
  }
}
