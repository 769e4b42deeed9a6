// Starts worker processes: short-lived programs of our own that do heavy or risky work outside of the main process. The
// worker's side of the channel is `services/worker-port.ts`.
import { type ChildProcess, fork } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'

export interface WorkerProcess<ToWorker = unknown, FromWorker = unknown> {
  /** Undefined if the system could not start the process. The `onExit` listeners are then called with null. */
  readonly pid: number | undefined
  /** Sends any data that can be cloned, including bytes. Returns false if the worker has ended. */
  postMessage(message: ToWorker): boolean
  onMessage(listener: (message: FromWorker) => void): void
  /**
   * Calls the listener once, after the worker's last message. `code` is the worker's exit code, or null if the worker
   * was killed.
   */
  onExit(listener: (code: number | null) => void): void
  kill(): void
}

export interface WorkerOptions {
  /** The name under which the system lists the process. */
  name: string
  /** Environment variables for the worker, in addition to those of the main process. */
  env?: Record<string, string>
  /** "repeat" copies the worker's output to the output of the main process. This is the default. */
  output?: 'repeat' | 'drop'
}

/**
 * Starts a worker program. `program` is its path from the project's root, without an extension:
 * "workers/attachments/index".
 */
export function startWorker<ToWorker = unknown, FromWorker = unknown>(
  program: string,
  options: WorkerOptions,
): WorkerProcess<ToWorker, FromWorker> {
  const file = findWorkerFile(program)
  const loaderArgs = file.endsWith('.ts') ? ['--import', getTypeScriptLoader()] : []
  const child = fork(file, {
    serialization: 'advanced',
    env: { ...process.env, ...options.env },
    execArgv: [`--title=${options.name}`, ...loaderArgs],
    stdio: ['ignore', ...getOutputStreams(options), 'ipc'],
  })
  if (options.output !== 'drop') forwardOutput(child)

  const exitListeners: ((code: number | null) => void)[] = []
  onProcessEnd(child, (code) => {
    for (const listener of exitListeners) listener(code)
  })

  return {
    pid: child.pid,
    postMessage: (message) => {
      if (!child.connected) return false
      child.send(message as object, () => {})
      return true
    },
    onMessage: (listener) => child.on('message', (message) => listener(message as FromWorker)),
    onExit: (listener) => exitListeners.push(listener),
    kill: () => child.kill(),
  }
}

/**
 * Calls the listener once, when the process has ended and its last message has been read. Passes the exit code, or null
 * if the process was killed or could not be started.
 */
function onProcessEnd(child: ChildProcess, listener: (code: number | null) => void): void {
  // Node.js may emit "exit" before it has read the last messages of the process. "disconnect" comes after the last
  // message. So wait for both events.
  let exit: { code: number | null } | undefined
  let isAnnounced = false
  const announceEnd = () => {
    const mayHaveUnreadMessages = child.connected
    if (!exit || mayHaveUnreadMessages || isAnnounced) return
    isAnnounced = true
    listener(exit.code)
  }
  child.on('disconnect', announceEnd)
  child.on('exit', (code) => {
    exit = { code }
    announceEnd()
  })
  child.on('error', () => {
    // If the process could not be started, there is no "exit" event. After other errors (a failed `send` or `kill`),
    // "exit" still follows.
    const wasStarted = child.pid !== undefined
    if (wasStarted) return
    exit = { code: null }
    if (child.connected) child.disconnect()
    else announceEnd()
  })
}

function getOutputStreams({ output }: WorkerOptions): ('pipe' | 'ignore')[] {
  return output === 'drop' ? ['ignore', 'ignore'] : ['pipe', 'pipe']
}

function forwardOutput(child: ChildProcess): void {
  child.stdout?.on('data', (chunk) => process.stdout.write(chunk))
  child.stderr?.on('data', (chunk) => process.stderr.write(chunk))
}

/**
 * Returns the path of a worker program's file. `program` is its path without extension, from the root of the build or
 * of the source code. The bundler may put this code into any folder of the build, so look for the file in all parent
 * folders.
 */
function findWorkerFile(program: string): string {
  for (let folder = import.meta.dirname; ; folder = dirname(folder)) {
    for (const extension of ['.js', '.ts']) {
      const file = join(folder, program + extension)
      if (existsSync(file)) return file
    }
    if (folder === dirname(folder)) throw new Error(`There is no worker program "${program}"`)
  }
}

/** Returns the loader for workers that run from their TypeScript source. Only tests and development need it. */
function getTypeScriptLoader(): string {
  return pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
}
