/** Responds to the database requests of the sync worker, which never opens the database itself. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { createLogger } from '#services/logging/logger.ts'
import type {
  FromSyncWorker,
  SyncDatabase,
  SyncDatabaseRequest,
  SyncDatabaseResponse,
  ToSyncWorker,
} from '#services/sync/worker-messages.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import type { WorkerProcess } from '#shell/workers.ts'
import { takeDamagedImageIds } from '../db-ops/damaged-images.ts'
import {
  getAllActiveAttachmentFileRecords,
  getKeptAttachmentIds,
  getShownAttachmentIds,
} from '../db-ops/image-attachments.ts'
import { getSyncCursor, setGcEpoch, updateSyncCursor } from './cursors.ts'
import { adoptRemoteId } from './duplicate-rows.ts'
import {
  deleteOrMarkAsDirty,
  deleteOrphanOrMarkParentAsDirty,
  garbageCollectLocal,
  listSyncedRows,
  markLostRowsAsDirty,
} from './garbage.ts'
import { applyPulledRecords } from './pulled-records.ts'
import { claimDirtyRowsForPush, markSyncedBatch, resetSyncingToDirty, resetToDirtyBatch } from './pushed-rows.ts'
import { withoutWaitingForDisk } from './sync-store.ts'
import { cleanUpAndNotifyAfterPull } from './work-after-pull.ts'

const log = createLogger('WorkerBridge')

type Operations = {
  [Method in keyof SyncDatabase]: (
    ...args: Parameters<SyncDatabase[Method]>
  ) => ReturnType<SyncDatabase[Method]> | Promise<ReturnType<SyncDatabase[Method]>>
}

const operations: Operations = {
  getSyncCursor,
  updateSyncCursor,
  setGcEpoch,
  garbageCollectLocal,
  applyPulledRecords,
  cleanUpAndNotifyAfterPull,
  resetSyncingToDirty,
  claimDirtyRowsForPush,
  markSyncedBatch,
  resetToDirtyBatch,
  adoptRemoteId,
  listSyncedRows,
  deleteOrMarkAsDirty,
  markLostRowsAsDirty,
  deleteOrphanOrMarkParentAsDirty,
  getAllActiveAttachmentFileRecords,
  takeDamagedImageIds,
  getKeptAttachmentIds,
  getShownAttachmentIds,
}

/**
 * Responds to the sync worker's database requests. Call this before sending the worker its first message. Returns a
 * function that stops responding; call it before killing the worker or closing the journal.
 */
export function setupWorkerBridge(worker: WorkerProcess<ToSyncWorker, FromSyncWorker>): () => void {
  let isOpen = true
  let previousTurn = Promise.resolve()
  // Several requests can arrive at once. Handle each in its own turn of the event loop, so that the window's requests
  // don't have to wait for all of them.
  async function respondInOwnTurn(request: SyncDatabaseRequest) {
    previousTurn = previousTurn.then(() => nextTurn())
    await previousTurn
    if (isOpen) worker.postMessage(await handleWorkerDbRequest(request))
  }
  worker.onMessage((message) => {
    if (message.type === 'db-request') void respondInOwnTurn(message)
  })
  return () => {
    isOpen = false
  }
}

export async function handleWorkerDbRequest({
  requestId,
  method,
  args,
}: SyncDatabaseRequest): Promise<SyncDatabaseResponse> {
  try {
    return { type: 'db-reply', requestId, result: await executeDbMethod(method, args) }
  } catch (error) {
    log.error(`Worker DB request failed: ${method}`, { error: getErrorMessage(error) })
    return { type: 'db-error', requestId, error: getErrorMessage(error, 'Unknown error') }
  }
}

async function executeDbMethod(method: keyof SyncDatabase, args: unknown[]): Promise<unknown> {
  if (!Object.hasOwn(operations, method)) throw new Error(`Unknown worker DB method: ${method}`)
  const operation = operations[method] as (...args: unknown[]) => unknown
  return withoutWaitingForDisk(() => operation(...args))
}
