import { constants, setPriority } from 'node:os'
import type { PreparedMaterialization } from '#services/analysis/prepared-materialization.ts'
import type { FromAnalysisWorker, ToAnalysisWorker } from '#services/analysis/worker-messages.ts'
import { startWorker } from '#shell/workers.ts'

const PROCESSING_TIMEOUT_MS = 600_000

/** Each worker needs about 110 MB of memory and one processor core. */
const MAX_WORKERS = 2

let workerCount = 0
const waitingCalls: (() => void)[] = []

/**
 * Converts extracted moments into the form in which they are stored. This runs in a worker process, which is killed if
 * the signal is aborted.
 */
export async function prepareMomentsInWorker(
  extraction: ToAnalysisWorker,
  signal?: AbortSignal,
): Promise<PreparedMaterialization> {
  if (workerCount < MAX_WORKERS) workerCount++
  else await new Promise<void>((startWaitingCall) => waitingCalls.push(startWaitingCall))
  try {
    signal?.throwIfAborted()
    return await prepareInNewWorker(extraction, signal)
  } finally {
    const startWaitingCall = waitingCalls.shift()
    if (startWaitingCall) startWaitingCall()
    else workerCount--
  }
}

function prepareInNewWorker(extraction: ToAnalysisWorker, signal?: AbortSignal): Promise<PreparedMaterialization> {
  const worker = startWorker<ToAnalysisWorker, FromAnalysisWorker>('workers/analysis/index', {
    name: 'analysis-worker',
    output: 'drop',
  })
  // The user isn't waiting for the result, so the window and the main process come first.
  if (worker.pid !== undefined) setPriority(worker.pid, constants.priority.PRIORITY_BELOW_NORMAL)
  let timeout: NodeJS.Timeout | undefined
  const abortListener = new AbortController()
  const result = new Promise<PreparedMaterialization>((resolve, reject) => {
    const fail = (message: string) => reject(new Error(message))
    timeout = setTimeout(() => fail('Moment preparation worker timed out'), PROCESSING_TIMEOUT_MS)
    signal?.addEventListener('abort', () => reject(signal.reason), { signal: abortListener.signal })
    worker.onExit(() => fail('Moment preparation worker exited before returning a result'))
    worker.onMessage((message) => {
      if ('prepared' in message) resolve(message.prepared)
      else fail(message.error || 'Moment preparation returned an invalid result')
    })
  })
  worker.postMessage(extraction)
  return result.finally(() => {
    clearTimeout(timeout)
    abortListener.abort() // removes the listener from `signal`
    worker.kill()
  })
}
