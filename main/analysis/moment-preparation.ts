import { constants, setPriority } from 'node:os'
import type { PreparedMaterialization } from '#services/analysis/prepared-materialization.ts'
import type { FromAnalysisWorker, ToAnalysisWorker } from '#services/analysis/worker-messages.ts'
import { startWorker } from '#shell/workers.ts'

const PROCESSING_TIMEOUT_MS = 600_000

/** Each takes some 110 MB and a processor. */
const MAX_WORKERS = 2

let running = 0
const waiting: (() => void)[] = []

/** Has a process of its own turn an extraction into what can be written. An abort ends the process. */
export async function prepareMomentsInWorker(
  extraction: ToAnalysisWorker,
  signal?: AbortSignal,
): Promise<PreparedMaterialization> {
  if (running < MAX_WORKERS) running++
  else await new Promise<void>((begin) => waiting.push(begin))
  try {
    signal?.throwIfAborted()
    return await askWorker(extraction, signal)
  } finally {
    const begin = waiting.shift()
    if (begin) begin()
    else running--
  }
}

function askWorker(extraction: ToAnalysisWorker, signal?: AbortSignal): Promise<PreparedMaterialization> {
  const worker = startWorker<ToAnalysisWorker, FromAnalysisWorker>('workers/analysis/index', {
    name: 'analysis-worker',
    output: 'drop',
  })
  // Nobody waits for it, and the window and the main process need the processor meanwhile.
  if (worker.pid !== undefined) setPriority(worker.pid, constants.priority.PRIORITY_BELOW_NORMAL)
  let timeout: NodeJS.Timeout | undefined
  const abort = new AbortController()
  const answer = new Promise<PreparedMaterialization>((resolve, reject) => {
    const refuse = (message: string) => reject(new Error(message))
    timeout = setTimeout(() => refuse('Moment preparation worker timed out'), PROCESSING_TIMEOUT_MS)
    signal?.addEventListener('abort', () => reject(signal.reason), { signal: abort.signal })
    worker.onExit(() => refuse('Moment preparation worker exited before returning a result'))
    worker.onMessage((message) => {
      if ('prepared' in message) resolve(message.prepared)
      else refuse(message.error || 'Moment preparation returned an invalid result')
    })
  })
  worker.postMessage(extraction)
  return answer.finally(() => {
    clearTimeout(timeout)
    abort.abort()
    worker.kill()
  })
}
