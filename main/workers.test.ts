// Tests the channel between the main process and a worker, with real processes.
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startWorker } from '#shell/workers.ts'
import type { Task } from './workers.test-program.ts'

const startTestWorker = () =>
  startWorker<Task, unknown>('main/workers.test-program', { name: 'test-worker', output: 'drop' })

/** Waits until a worker has ended. Returns all its messages and its exit code, in the order of their arrival. */
function collectEvents(worker: ReturnType<typeof startTestWorker>): Promise<unknown[]> {
  const collected: unknown[] = []
  return new Promise((resolve) => {
    worker.onMessage((message) => collected.push(message))
    worker.onExit((code) => resolve([...collected, { exit: code }]))
  })
}

test('bytes arrive unchanged in both directions, and the last message arrives before the exit', async () => {
  const worker = startTestWorker()
  const source = new Uint8Array(3_000_000).map((_, index) => index * 7)
  worker.postMessage({ do: 'return and exit', bytes: source, code: 2 })
  const [message, exit] = await collectEvents(worker)
  const { bytes } = message as { bytes: Uint8Array }
  expect(bytes).toBeInstanceOf(Uint8Array)
  expect(Buffer.compare(bytes, source)).toBe(0)
  expect(exit).toEqual({ exit: 2 })
  expect(worker.postMessage({ do: 'wait' })).toBe(false)
})

test('the main process is notified when a worker crashes or is killed', async () => {
  const crashing = startTestWorker()
  crashing.postMessage({ do: 'crash' })
  expect(await collectEvents(crashing)).toEqual([{ exit: 1 }])

  const killed = startTestWorker()
  killed.onMessage(() => killed.kill())
  killed.postMessage({ do: 'wait' })
  expect(await collectEvents(killed)).toEqual(['waiting', { exit: null }])
})

test('a worker ends when its main process is killed', async () => {
  const mainProcess = execFile(process.execPath, ['--import', 'tsx', 'main/workers.test-program.ts', 'as main process'])
  const [line] = await once(mainProcess.stdout as NodeJS.ReadableStream, 'data')
  const workerPid = Number(line)
  expect(isRunning(workerPid)).toBe(true)
  mainProcess.kill('SIGKILL')
  await expect.poll(() => isRunning(workerPid)).toBe(false)
})

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    // In some containers, an ended process is still listed as a zombie (state "Z"). It must not count as running.
    return process.platform !== 'linux' || !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}
