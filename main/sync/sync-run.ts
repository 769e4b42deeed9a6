import { loggerConfig } from '#services/logging/config.ts'
import {
  type FromSyncWorker,
  failedSyncResult,
  type SyncReport,
  type SyncResult,
  type SyncWorkerInit,
  type ToSyncWorker,
} from '#services/sync/worker-messages.ts'
import { startWorker } from '#shell/workers.ts'
import { setupWorkerBridge } from './worker-bridge.ts'

/** One sync cycle, which runs in a worker process. */
export interface SyncRun {
  readonly mode: SyncWorkerInit['mode']
  readonly userId: string
  /**
   * Resolves with the result and the exit code when the process has ended. If the process has sent no result, `result`
   * says that the cycle failed.
   */
  readonly end: Promise<{ result: SyncResult; code: number | null }>
  /** Replaces the access token, because a cycle can last longer than its first token is valid. */
  useToken(accessToken: string): void
  kill(): void
}

export function startSyncRun(init: SyncWorkerInit, onReport: (report: SyncReport) => void): SyncRun {
  const worker = startWorker<ToSyncWorker, FromSyncWorker>('workers/sync/index', {
    name: 'sync-worker',
    env: { LOG_LEVEL: loggerConfig.getConsoleLogLevel(), LOG_COLORS: String(loggerConfig.getColorsEnabled()) },
  })
  const stopResponding = setupWorkerBridge(worker)
  let result = failedSyncResult('Process terminated unexpectedly')
  worker.onMessage((message) => {
    if (message.type === 'result') result = message.payload
    else if (message.type !== 'db-request') onReport(message)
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
      stopResponding()
      worker.kill()
    },
  }
}
