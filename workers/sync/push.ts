/** Pushes what has changed on this device, table by table. Images come last. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue, type SyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, TablePullResult, TablePushResult } from '#services/sync/worker-messages.ts'
import { pluralize } from '#shared/pluralize.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'
import { getBatchSize } from './batch-size.ts'
import { isCycleFatalRemoteError, isSchemaSyncError, isStorageError } from './errors.ts'
import { hasTimeForImages } from './image-files.ts'
import { pushImages } from './image-push.ts'
import type { PulledTable } from './pull.ts'
import type { SyncSession } from './session.ts'
import { fetchRemoteTimes, TablePush } from './table-push.ts'

const log = createLogger('Push')

const BATCH_SIZE = 100
const BATCHES_AT_ONCE = 3
/**
 * Tables that are pushed one batch at a time: chat messages, because they are shown in the order of the backend's
 * times, and images, because the files of a batch are already uploaded in parallel.
 */
const ORDERED_TABLES: SyncedTable[] = ['chat_messages', 'entry_attachments']

/** Images and their links to moments and threads. No other table refers to them, so they can be pushed last. */
const IMAGE_TABLES: SyncedTable[] = ['entry_attachments', 'moment_attachments', 'thread_attachments']
const TABLE_NAMES = SYNC_TABLES.map(({ name }) => name)
const TABLES_WITHOUT_IMAGES = TABLE_NAMES.filter((name) => !IMAGE_TABLES.includes(name))

/** `onRowsPushed` is called when everything except images has been pushed. */
export async function pushAllTables(
  session: SyncSession,
  pulledTables: Map<SyncedTable, PulledTable>,
  onRowsPushed: () => void,
): Promise<TablePushResult[]> {
  const postponedIds = new Set<unknown>()
  const results = new Map<SyncedTable, TablePushResult>()
  async function push(table: SyncedTable) {
    const areImagesWaiting = results.get('entry_attachments')?.isWaitingForImages ?? false
    results.set(table, await tryPushTable(session, table, pulledTables.get(table), postponedIds, areImagesWaiting))
  }
  for (const table of TABLES_WITHOUT_IMAGES) await push(table)
  onRowsPushed()
  const leavesImagesToNextCycle = session.mode === 'upgrade'
  for (const table of IMAGE_TABLES) {
    if (leavesImagesToNextCycle) results.set(table, createEmptyResult(table))
    else await push(table)
  }
  return TABLE_NAMES.map((name) => results.get(name) as TablePushResult)
}

const createEmptyResult = (table: SyncedTable): TablePushResult => ({ table, status: 'success', pushed: 0, errors: 0 })

async function tryPushTable(
  session: SyncSession,
  table: SyncedTable,
  pulled: PulledTable | undefined,
  postponedIds: Set<unknown>,
  areImagesWaiting: boolean,
): Promise<TablePushResult> {
  if (pulled?.result.status !== 'success') return skipTable(table, pulled?.result)
  try {
    return await pushTable(new TablePush(session, table, pulled.lastPulled, postponedIds), areImagesWaiting)
  } catch (error) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Fatal error pushing ${table}`, error)
    const issue = getSyncIssue(error)
    log.error('Table push failed', { table, error: issue.message, code: issue.code })
    return { table, status: 'failed', pushed: 0, errors: 1, error: issue }
  }
}

function skipTable(table: SyncedTable, pullResult: TablePullResult | undefined): TablePushResult {
  const { status = 'missing', failedDependencies } = pullResult ?? {}
  log.warn('Skipping push because pull did not complete', { table, pullStatus: status })
  const error = { code: 'pull_incomplete', message: 'Push skipped because pull did not complete safely.' }
  return { table, status: 'skipped', pushed: 0, errors: 0, error, ...(failedDependencies && { failedDependencies }) }
}

async function pushTable(push: TablePush, areImagesWaiting: boolean): Promise<TablePushResult> {
  const result = createEmptyResult(push.table)
  const errors = await pushBatchesInParallel(push, result, areImagesWaiting)
  for (const error of errors) if (!isSchemaSyncError(error)) throw error
  const schemaIssue = errors.length > 0 ? getSyncIssue(errors[0]) : null
  // Mark the rows that failed as dirty only now, after the last batch. Otherwise, this push would try them again and
  // again.
  await markUnconfirmedRowsAsDirty(push)
  const errorCount = push.errors + (schemaIssue ? 1 : 0)
  if (result.pushed > 0 || errorCount > 0) {
    log.debug(`Pushed ${push.table}: ${result.pushed} records, ${errorCount} errors`)
  }
  return errorCount === 0 ? result : toFailedResult(result, errorCount, schemaIssue)
}

/**
 * Pushes batches until no row is left. Several loops run at once, so that one encrypts its batch while another is
 * sending. If loops fail, returns their errors.
 */
async function pushBatchesInParallel(
  push: TablePush,
  result: TablePushResult,
  areImagesWaiting: boolean,
): Promise<unknown[]> {
  async function pushBatches() {
    let hasMore = true
    while (hasMore) hasMore = await pushNextBatch(push, result, areImagesWaiting)
  }
  const loopCount = ORDERED_TABLES.includes(push.table) ? 1 : BATCHES_AT_ONCE
  const loops = await Promise.allSettled(Array.from({ length: loopCount }, pushBatches))
  return loops.flatMap((loop) => (loop.status === 'rejected' ? [loop.reason] : []))
}

function toFailedResult(result: TablePushResult, errorCount: number, schemaIssue: SyncIssue | null): TablePushResult {
  const { table } = result
  if (schemaIssue) {
    const { message, code } = schemaIssue
    log.error('Table push stopped after schema failure', { table, error: message, code })
  }
  const message = `${errorCount} ${pluralize(errorCount, 'record', 'records')} could not be pushed.`
  return { ...result, status: 'failed', errors: errorCount, error: schemaIssue ?? { message } }
}

async function markUnconfirmedRowsAsDirty({ session, table, unconfirmedIds }: TablePush) {
  if (unconfirmedIds.size === 0) return
  await makeErrorFatal('reset local rows', table, session.journal.resetToDirtyBatch(table, [...unconfirmedIds]))
}

/** Pushes up to `BATCH_SIZE` dirty rows. Returns whether another batch can follow. */
async function pushNextBatch(push: TablePush, result: TablePushResult, areImagesWaiting: boolean): Promise<boolean> {
  const { session, table, unconfirmedIds } = push
  const batchSize = getBatchSize(table, BATCH_SIZE)
  const rows = await makeErrorFatal('claim local rows', table, session.journal.claimDirtyRowsForPush(table, batchSize))
  if (rows.length === 0) return false
  for (const { id } of rows) unconfirmedIds.add(id)
  let canContinue = true
  try {
    if (table === 'entry_attachments') canContinue = await sendImages(push, rows, result)
    else await sendRows(push, rows, areImagesWaiting)
  } finally {
    await markConfirmedRowsAsSynced(push, result)
  }
  const wasBatchFull = rows.length === batchSize
  return canContinue && wasBatchFull
}

async function sendRows(push: TablePush, rows: LocalSyncRecord[], areImagesWaiting: boolean): Promise<void> {
  const mayLackImage = areImagesWaiting && IMAGE_TABLES.includes(push.table)
  await push.pushRows(mayLackImage ? await postponeLinksWithoutImage(push, rows) : rows)
}

/** Returns whether another batch of images can follow. */
async function sendImages(push: TablePush, images: LocalSyncRecord[], result: TablePushResult): Promise<boolean> {
  const { areImagesWaiting, failures } = await pushImages(push, images)
  if (!areImagesWaiting) return true
  result.isWaitingForImages = true
  // A faulty image must not stop the next ones. But if the backend's file storage fails, it fails for all of them.
  const canUploadMore = hasTimeForImages(push.session) && !failures.some(isStorageError)
  return canUploadMore
}

/** Marks rows as synced if the backend has confirmed them since the last call, and counts them in `result`. */
async function markConfirmedRowsAsSynced(push: TablePush, result: TablePushResult): Promise<void> {
  const { session, table, confirmations, unconfirmedIds } = push
  const newConfirmations = confirmations.splice(0)
  if (newConfirmations.length === 0) return
  await makeErrorFatal('mark local rows synced', table, session.journal.markSyncedBatch(table, newConfirmations))
  for (const { id } of newConfirmations) {
    unconfirmedIds.delete(id)
    // Don't count images that every cycle pushes again. If any pushed images are counted, the next cycle starts at
    // once, so the cycles would never end.
    if (!session.imageRowsToPushAgain.includes(id)) result.pushed++
  }
}

/** Postpones links whose images aren't on the backend yet. Returns the other links. */
async function postponeLinksWithoutImage(push: TablePush, links: LocalSyncRecord[]): Promise<LocalSyncRecord[]> {
  const imageIds = new Set(links.map((link) => link.attachment_id))
  const imagesOnBackend = await fetchRemoteTimes(push.session, 'entry_attachments', [...imageIds])
  const readyLinks: LocalSyncRecord[] = []
  for (const link of links) {
    if (imagesOnBackend.has(String(link.attachment_id))) readyLinks.push(link)
    else push.postpone(link)
  }
  return readyLinks
}

/** Waits for a response of the main process. If the request fails, the whole cycle ends. */
async function makeErrorFatal<Result>(action: string, table: SyncedTable, request: Promise<Result>): Promise<Result> {
  try {
    return await request
  } catch (error) {
    throw fatalSyncError(`Failed to ${action} for ${table}`, error)
  }
}
