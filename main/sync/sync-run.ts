import { loggerConfig } from '#services/logging/config.ts'
import {
  type FromSyncWorker,
  failedSyncResult,
  type SyncNews,
  type SyncResult,
  type SyncWorkerInit,
  type ToSyncWorker,
} from '#services/sync/worker-messages.ts'
import { startWorker } from '#shell/workers.ts'
import { setupWorkerBridge } from './worker-bridge.ts'

/** One cycle in a process of its own. */
export interface SyncRun {
  readonly mode: SyncWorkerInit['mode']
  readonly userId: string
  /** With the exit code. A worker that ends without a result has failed, whatever its code. */
  readonly end: Promise<{ result: SyncResult; code: number | null }>
  useToken(accessToken: string): void
  kill(): void
}

export function startSyncRun(init: SyncWorkerInit, onNews: (news: SyncNews) => void): SyncRun {
  const worker = startWorker<ToSyncWorker, FromSyncWorker>('workers/sync/index', {
    name: 'sync-worker',
    env: { LOG_LEVEL: loggerConfig.getConsoleLogLevel(), LOG_COLORS: String(loggerConfig.getColorsEnabled()) },
  })
  const closeBridge = setupWorkerBridge(worker)
  let result = failedSyncResult('Process terminated unexpectedly')
  worker.onMessage((message) => {
    if (message.type === 'result') result = message.payload
    else if (message.type !== 'db-request') onNews(message)
  })
  const end = new Promise<{ result: SyncResult; code: number | null }>((resolve) => {
    worker.onExit((code) => resolve({ result, code }))
  })
  worker.postMessage({ type: 'start', payload: init })
  return {
    mode: init.mode,
    userId: init.userId,
    end,
    useToken: (accessToken) => void worker.postMessage({ type: 'token', accessToken }),
    kill: () => {
      closeBridge()
      worker.kill()
    },
  }
}
