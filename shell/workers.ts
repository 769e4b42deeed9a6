// Worker processes: short-lived programs of our own that do heavy or risky work beside the main process.
// The worker's side of the channel is `services/worker-port.ts`.
import { type ChildProcess, fork } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'

export interface WorkerProcess<ToWorker = unknown, FromWorker = unknown> {
  /** Missing when the system could not start the process; `onExit` then follows with null. */
  readonly pid: number | undefined
  /** Sends structured data, bytes included. Answers false once the worker is gone. */
  postMessage(message: ToWorker): boolean
  onMessage(listener: (message: FromWorker) => void): void
  /** Called once, after the worker's last message, with its exit code or null when it was killed. */
  onExit(listener: (code: number | null) => void): void
  kill(): void
}

export interface WorkerOptions {
  /** The name under which the system lists the process. */
  name: string
  /** Variables added to the main process's environment. */
  env?: Record<string, string>
  /** Whether the worker's own output is repeated on that of the main process or dropped. */
  output?: 'repeat' | 'drop'
}

/** Starts a program, named by its path from the program's root without an extension: "workers/attachments/index". */
export function startWorker<ToWorker = unknown, FromWorker = unknown>(
  program: string,
  options: WorkerOptions,
): WorkerProcess<ToWorker, FromWorker> {
  const file = findProgram(program)
  const child = fork(file, {
    serialization: 'advanced',
    env: { ...process.env, ...options.env },
    execArgv: [`--title=${options.name}`, ...(file.endsWith('.ts') ? ['--import', typeScriptLoader()] : [])],
    stdio: ['ignore', ...outputOf(options), 'ipc'],
  })
  if (options.output !== 'drop') repeatOutput(child)

  const exitListeners: ((code: number | null) => void)[] = []
  // Node.js may announce the end of a process before it has read the channel empty. "disconnect" comes after the last
  // message, so the exit is announced when both have happened.
  let exit: { code: number | null } | undefined
  const announceExit = () => {
    if (exit && !child.connected) for (const listener of exitListeners.splice(0)) listener(exit.code)
  }
  child.on('disconnect', announceExit)
  child.on('exit', (code) => {
    exit = { code }
    announceExit()
  })
  child.on('error', () => {
    // A failed start has no "exit"; a failed send or kill means that the exit is on its way.
    if (child.pid !== undefined) return
    exit = { code: null }
    if (child.connected) child.disconnect()
    else announceExit()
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

function outputOf({ output }: WorkerOptions): ('pipe' | 'ignore')[] {
  return output === 'drop' ? ['ignore', 'ignore'] : ['pipe', 'pipe']
}

function repeatOutput(child: ChildProcess): void {
  child.stdout?.on('data', (chunk) => process.stdout.write(chunk))
  child.stderr?.on('data', (chunk) => process.stderr.write(chunk))
}

/**
 * The built program lies beside the built main process, the source beside this folder. Which file of the build this
 * code ends up in is the bundler's choice, so the root is looked for upwards.
 */
function findProgram(program: string): string {
  for (let folder = import.meta.dirname; ; folder = dirname(folder)) {
    for (const extension of ['.js', '.ts']) {
      const file = join(folder, program + extension)
      if (existsSync(file)) return file
    }
    if (folder === dirname(folder)) throw new Error(`There is no worker program "${program}"`)
  }
}

/** Only tests and development run a worker from its source. */
function typeScriptLoader(): string {
  return pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
}
