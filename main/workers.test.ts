// Both ends of the worker channel together, with real processes.
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startWorker } from '#shell/workers.ts'
import type { Task } from './workers.test-program.ts'

const start = () => startWorker<Task, unknown>('main/workers.test-program', { name: 'test-worker', output: 'drop' })

/** Everything that a worker let the main process know, in order. */
function events(worker: ReturnType<typeof start>): Promise<unknown[]> {
  const seen: unknown[] = []
  return new Promise((resolve) => {
    worker.onMessage((message) => seen.push(message))
    worker.onExit((code) => resolve([...seen, { exit: code }]))
  })
}

test('bytes arrive unharmed, and the last message before the exit', async () => {
  const worker = start()
  const source = new Uint8Array(3_000_000).map((_, index) => index * 7)
  worker.postMessage({ do: 'return and exit', bytes: source, code: 2 })
  const [message, exit] = await events(worker)
  const { bytes } = message as { bytes: Uint8Array }
  expect(bytes).toBeInstanceOf(Uint8Array)
  expect(Buffer.compare(bytes, source)).toBe(0)
  expect(exit).toEqual({ exit: 2 })
  expect(worker.postMessage({ do: 'wait' })).toBe(false)
})

test('a worker that crashes or is killed is announced too', async () => {
  const crashing = start()
  crashing.postMessage({ do: 'crash' })
  expect(await events(crashing)).toEqual([{ exit: 1 }])

  const killed = start()
  killed.onMessage(() => killed.kill())
  killed.postMessage({ do: 'wait' })
  expect(await events(killed)).toEqual(['waiting', { exit: null }])
})

test('a worker does not outlive a main process that was killed', async () => {
  const main = execFile(process.execPath, ['--import', 'tsx', 'main/workers.test-program.ts', 'as main process'])
  const [line] = await once(main.stdout as NodeJS.ReadableStream, 'data')
  const worker = Number(line)
  expect(isRunning(worker)).toBe(true)
  main.kill('SIGKILL')
  await expect.poll(() => isRunning(worker)).toBe(false)
})

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    // In some containers nobody collects what has ended.
    return process.platform !== 'linux' || !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}
