// A worker program's channel to the main process that started it.

interface WorkerPort<ToMain = unknown, FromMain = unknown> {
  /** Sends structured data, bytes included. */
  postMessage(message: ToMain): void
  /** Messages that came before the first listener are kept for it. */
  onMessage(listener: (message: FromMain) => void): void
  /** Ends the process once everything posted has left it. */
  exit(code: number): void
}

/** The channel to the main process, or null when the program was not started as a worker. */
export function openWorkerPort<ToMain = unknown, FromMain = unknown>(): WorkerPort<ToMain, FromMain> | null {
  if (!process.send) return null
  // The channel closes with the main process, however that ended. A worker must not live on with the journal's key.
  process.on('disconnect', () => process.exit())
  // Nor may it open Node.js's debugger to every user of this machine, as this signal would.
  process.on('SIGUSR1', () => {})

  let unsent = 0
  let exitCode: number | undefined
  const exitWhenSent = () => {
    if (exitCode !== undefined && unsent === 0) process.exit(exitCode)
  }
  return {
    postMessage: (message) => {
      unsent++
      process.send?.(message, undefined, undefined, () => {
        unsent--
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
