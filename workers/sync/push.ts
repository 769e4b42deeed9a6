/** Pushes what has changed on this device, table by table. Images come last. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue, type SyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, TablePushResult } from '#services/sync/worker-messages.ts'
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
  for (const table of TABLE_NAMES) if (!IMAGE_TABLES.includes(table)) await push(table)
  onRowsPushed()
  for (const table of IMAGE_TABLES) {
    if (session.mode === 'upgrade') results.set(table, { table, status: 'success', pushed: 0, errors: 0 })
    else await push(table)
  }
  return TABLE_NAMES.map((name) => results.get(name) as TablePushResult)
}

async function tryPushTable(
  session: SyncSession,
  table: SyncedTable,
  pulled: PulledTable | undefined,
  postponedIds: Set<unknown>,
  areImagesWaiting: boolean,
): Promise<TablePushResult> {
  const { status = 'missing', failedDependencies } = pulled?.result ?? {}
  if (!pulled || status !== 'success') {
    log.warn('Skipping push because pull did not complete', { table, pullStatus: status })
    const error = { code: 'pull_incomplete', message: 'Push skipped because pull did not complete safely.' }
    return { table, status: 'skipped', pushed: 0, errors: 0, error, ...(failedDependencies && { failedDependencies }) }
  }
  try {
    return await pushTable(new TablePush(session, table, pulled.lastPulled, postponedIds), areImagesWaiting)
  } catch (error) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Fatal error pushing ${table}`, error)
    const issue = getSyncIssue(error)
    log.error('Table push failed', { table, error: issue.message, code: issue.code })
    return { table, status: 'failed', pushed: 0, errors: 1, error: issue }
  }
}

async function pushTable(push: TablePush, areImagesWaiting: boolean): Promise<TablePushResult> {
  const result: TablePushResult = { table: push.table, status: 'success', pushed: 0, errors: 0 }
  async function pushBatches() {
    let hasMore = true
    while (hasMore) hasMore = await pushNextBatch(push, result, areImagesWaiting)
  }
  // Several loops run at once, so that one encrypts its batch while another is sending.
  const loopCount = ORDERED_TABLES.includes(push.table) ? 1 : BATCHES_AT_ONCE
  const loops = await Promise.allSettled(Array.from({ length: loopCount }, pushBatches))
  const schemaIssue = getSchemaIssueOrThrow(loops)
  // Rows that failed become dirty again only now. Otherwise, the loops would have tried them again and again.
  await resetUnconfirmedRows(push)
  const errorCount = push.errors + (schemaIssue ? 1 : 0)
  if (result.pushed > 0 || errorCount > 0) {
    log.debug(`Pushed ${push.table}: ${result.pushed} records, ${errorCount} errors`)
  }
  return errorCount === 0 ? result : toFailedResult(result, errorCount, schemaIssue)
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

async function resetUnconfirmedRows({ session, table, unconfirmedIds }: TablePush) {
  if (unconfirmedIds.size === 0) return
  await makeErrorFatal('reset local rows', table, session.journal.resetToDirtyBatch(table, [...unconfirmedIds]))
}

/**
 * Returns the error if the loops have ended because the backend lacks a column or the table. Throws any other error
 * with which a loop has ended.
 */
function getSchemaIssueOrThrow(loops: PromiseSettledResult<void>[]): SyncIssue | null {
  const errors = loops.flatMap((loop) => (loop.status === 'rejected' ? [loop.reason] : []))
  for (const error of errors) if (!isSchemaSyncError(error)) throw error
  return errors.length > 0 ? getSyncIssue(errors[0]) : null
}

/** Pushes up to `BATCH_SIZE` dirty rows. Returns whether another batch can follow. */
async function pushNextBatch(push: TablePush, result: TablePushResult, areImagesWaiting: boolean): Promise<boolean> {
  const { session, table, unconfirmedIds } = push
  const batchSize = getBatchSize(table, BATCH_SIZE)
  const claimedRows = session.journal.claimDirtyRowsForPush(table, batchSize)
  const rows = await makeErrorFatal('claim local rows', table, claimedRows)
  if (rows.length === 0) return false
  for (const { id } of rows) unconfirmedIds.add(id)
  try {
    const canContinue = await sendBatch(push, rows, result, areImagesWaiting)
    return canContinue && rows.length === batchSize
  } finally {
    const confirmedIds = await markConfirmedRowsAsSynced(push)
    for (const id of confirmedIds) unconfirmedIds.delete(id)
    // Don't count images that every cycle pushes again. As long as a cycle has pushed images, the next one starts at
    // once, so the cycles would never end.
    result.pushed += confirmedIds.filter((id) => !session.imagesToPushAgain.includes(id)).length
  }
}

/** Returns whether another batch can follow. */
async function sendBatch(
  push: TablePush,
  rows: LocalSyncRecord[],
  result: TablePushResult,
  areImagesWaiting: boolean,
): Promise<boolean> {
  if (push.table === 'entry_attachments') return sendImages(push, rows, result)
  const mayLackImage = areImagesWaiting && IMAGE_TABLES.includes(push.table)
  await push.pushRows(mayLackImage ? await postponeLinksWithoutImage(push, rows) : rows)
  return true
}

async function sendImages(push: TablePush, images: LocalSyncRecord[], result: TablePushResult): Promise<boolean> {
  const { areImagesWaiting, failures } = await pushImages(push, images)
  if (!areImagesWaiting) return true
  result.isWaitingForImages = true
  // A faulty image must not stop the next ones. But if the backend's file storage fails, it fails for all of them.
  return hasTimeForImages(push.session) && !failures.some(isStorageError)
}

/** Returns the ids of the rows that the backend has confirmed since the last call. */
async function markConfirmedRowsAsSynced({ session, table, confirmations }: TablePush): Promise<string[]> {
  const newConfirmations = confirmations.splice(0)
  if (newConfirmations.length === 0) return []
  await makeErrorFatal('mark local rows synced', table, session.journal.markSyncedBatch(table, newConfirmations))
  return newConfirmations.map(({ id }) => id)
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
