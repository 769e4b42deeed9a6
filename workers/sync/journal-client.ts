/** This worker's access to the database. Each call sends a request to the main process, and waits for the response. */

import { randomUUID } from 'node:crypto'
import { createLogger } from '#services/logging/logger.ts'
import type { SyncDatabase, SyncDatabaseRequest, SyncDatabaseResponse } from '#services/sync/worker-messages.ts'

const log = createLogger('WorkerIPC')

const REQUEST_TIMEOUT_MS = 30_000

/** The methods of `SyncDatabase`, which run in the main process. Here, each of them returns a promise. */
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

export function createJournalClient(postRequest: (request: SyncDatabaseRequest) => void) {
  const pendingRequests = new Map<string, PendingRequest>()

  function sendRequest(method: keyof SyncDatabase, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const requestId = randomUUID()
      const timeout = setTimeout(() => {
        pendingRequests.delete(requestId)
        reject(new Error(`[WorkerIPC] Request timeout for ${method}`))
      }, REQUEST_TIMEOUT_MS)
      pendingRequests.set(requestId, { resolve, reject, timeout })
      postRequest({ type: 'db-request', requestId, method, args })
    })
  }

  function handleResponse(response: SyncDatabaseResponse): void {
    const { requestId } = response
    const request = pendingRequests.get(requestId)
    if (!request) {
      log.warn('Received response for unknown request', { requestId })
      return
    }
    clearTimeout(request.timeout)
    pendingRequests.delete(requestId)
    if (response.type === 'db-reply') request.resolve(response.result)
    else request.reject(new Error(response.error))
  }

  /**
   * Has every method of `SyncDatabase`. Each method sends a request with its name and its arguments to the main
   * process.
   */
  const journal = new Proxy({} as Journal, {
    get(_target, method) {
      return (...args: unknown[]) => sendRequest(method as keyof SyncDatabase, args)
    },
  })
  return { journal, handleResponse }
}
