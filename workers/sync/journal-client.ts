/**
 * This worker's access to the journal's file: each call sends a request to the main process and waits for its answer.
 */

import { randomUUID } from 'node:crypto'
import { createLogger } from '#services/logging/logger.ts'
import type { SyncDatabase, SyncDatabaseAnswer, SyncDatabaseRequest } from '#services/sync/worker-messages.ts'

const log = createLogger('WorkerIPC')

const REQUEST_TIMEOUT_MS = 30_000

export type Journal = {
  [Method in keyof SyncDatabase]: (
    ...args: Parameters<SyncDatabase[Method]>
  ) => Promise<ReturnType<SyncDatabase[Method]>>
}

interface PendingRequest {
  resolve(result: unknown): void
  reject(error: Error): void
  timeout: NodeJS.Timeout
}

export function createJournalClient(post: (request: SyncDatabaseRequest) => void) {
  const pending = new Map<string, PendingRequest>()

  function request(method: keyof SyncDatabase, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const requestId = randomUUID()
      const timeout = setTimeout(() => {
        pending.delete(requestId)
        reject(new Error(`[WorkerIPC] Request timeout for ${method}`))
      }, REQUEST_TIMEOUT_MS)
      pending.set(requestId, { resolve, reject, timeout })
      post({ type: 'db-request', requestId, method, args })
    })
  }

  function handleAnswer(answer: SyncDatabaseAnswer): void {
    const { requestId } = answer
    const waiting = pending.get(requestId)
    if (!waiting) {
      log.warn('Received response for unknown request', { requestId })
      return
    }
    clearTimeout(waiting.timeout)
    pending.delete(requestId)
    if (answer.type === 'db-reply') waiting.resolve(answer.result)
    else waiting.reject(new Error(answer.error))
  }

  const journal = new Proxy({} as Journal, {
    get:
      (_, method) =>
      (...args: unknown[]) =>
        request(method as keyof SyncDatabase, args),
  })
  return { journal, handleAnswer }
}
