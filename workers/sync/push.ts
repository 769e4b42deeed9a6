/** Pushes what has changed on this device, table by table. Photos come last. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, TablePushResult } from '#services/sync/worker-messages.ts'
import { pluralize } from '#shared/pluralize.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'
import { getBatchSize } from './batch-size.ts'
import { isCycleFatalRemoteError, isSchemaSyncError, isStorageError } from './errors.ts'
import { hasTimeForPhotos } from './photo-files.ts'
import { pushPhotos } from './photo-push.ts'
import type { PulledTable } from './pull.ts'
import type { SyncSession } from './session.ts'
import { fetchRemoteTimes, TablePush } from './table-push.ts'

const log = createLogger('Push')

const BATCH_SIZE = 100
const BATCHES_AT_ONCE = 3
/**
 * Tables that are pushed one batch at a time. Chat messages are shown in the order of the backend's times. Photos are
 * uploaded in parallel within their batch.
 */
const ORDERED_TABLES: SyncedTable[] = ['chat_messages', 'entry_attachments']

/** The tables that have to do with images. No other table refers to them, so they can be pushed last. */
const PHOTO_TABLES: SyncedTable[] = ['entry_attachments', 'moment_attachments', 'thread_attachments']
const TABLE_NAMES = SYNC_TABLES.map(({ name }) => name)

export async function pushAllTables(
  session: SyncSession,
  pulled: Map<SyncedTable, PulledTable>,
  onRowsPushed: () => void,
): Promise<TablePushResult[]> {
  const postponedIds = new Set<unknown>()
  const results = new Map<SyncedTable, TablePushResult>()
  async function push(table: SyncedTable) {
    const arePhotosMissing = results.get('entry_attachments')?.isWaitingForPhotos ?? false
    results.set(table, await tryPushTable(session, table, pulled.get(table), postponedIds, arePhotosMissing))
  }
  for (const table of TABLE_NAMES) if (!PHOTO_TABLES.includes(table)) await push(table)
  onRowsPushed()
  for (const table of PHOTO_TABLES) {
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
  arePhotosMissing: boolean,
): Promise<TablePushResult> {
  const { status = 'missing', failedDependencies } = pulled?.result ?? {}
  if (!pulled || status !== 'success') {
    log.warn('Skipping push because pull did not complete', { table, pullStatus: status })
    const error = { code: 'pull_incomplete', message: 'Push skipped because pull did not complete safely.' }
    return { table, status: 'skipped', pushed: 0, errors: 0, error, ...(failedDependencies && { failedDependencies }) }
  }
  try {
    return await pushTable(new TablePush(session, table, pulled.lastPulled, postponedIds), arePhotosMissing)
  } catch (error) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Fatal error pushing ${table}`, error)
    const issue = getSyncIssue(error)
    log.error('Table push failed', { table, error: issue.message, code: issue.code })
    return { table, status: 'failed', pushed: 0, errors: 1, error: issue }
  }
}

async function pushTable(push: TablePush, arePhotosMissing: boolean): Promise<TablePushResult> {
  const { session, table } = push
  const { journal } = session
  const unconfirmed = new Set<string>()
  const result: TablePushResult = { table, status: 'success', pushed: 0, errors: 0 }
  const batchSize = getBatchSize(table, BATCH_SIZE)

  /** Returns whether another batch can follow. */
  async function sendBatch(rows: LocalSyncRecord[]): Promise<boolean> {
    if (table === 'entry_attachments') {
      const failures = await pushPhotos(push, rows)
      if (!failures) return true
      result.isWaitingForPhotos = true
      // A faulty photo must not stop those after it. But if the backend's file storage fails, it fails for them too.
      return hasTimeForPhotos(session) && !failures.some(isStorageError)
    }
    const isLink = PHOTO_TABLES.includes(table)
    await push.pushRows(isLink && arePhotosMissing ? await postponeLinksWithoutImage(push, rows) : rows)
    return true
  }

  async function sendBatches() {
    for (let hasMore = true; hasMore; ) {
      const rows = await makeErrorFatal('claim local rows', table, journal.claimDirtyRowsForPush(table, batchSize))
      if (rows.length === 0) return
      for (const { id } of rows) unconfirmed.add(id)
      try {
        hasMore = (await sendBatch(rows)) && rows.length === batchSize
      } finally {
        const confirmed = push.acknowledged.splice(0)
        if (confirmed.length > 0) {
          await makeErrorFatal('mark local rows synced', table, journal.markSyncedBatch(table, confirmed))
        }
        for (const { id } of confirmed) unconfirmed.delete(id)
        // After pushed photos, the next cycle follows at once. Leave out those that every cycle pushes again, or it
        // would never end.
        result.pushed += confirmed.filter(({ id }) => !session.imagesToPushAgain.includes(id)).length
      }
    }
  }

  // While one batch is being sent, the next ones are encrypted.
  const atOnce = ORDERED_TABLES.includes(table) ? 1 : BATCHES_AT_ONCE
  const loops = await Promise.allSettled(Array.from({ length: atOnce }, sendBatches))
  const failures = loops.flatMap((result) => (result.status === 'rejected' ? [result.reason] : []))
  for (const failure of failures) if (!isSchemaSyncError(failure)) throw failure
  const [schemaError] = failures
  if (schemaError) {
    push.errors++
    result.error = getSyncIssue(schemaError)
    const { message, code } = result.error
    log.error('Table push stopped after schema failure', { table, error: message, code })
  }

  // Do this only now. Earlier, `sendBatches` would have claimed the same rows again, and they would have failed again.
  if (unconfirmed.size > 0) {
    await makeErrorFatal('reset local rows', table, journal.resetToDirtyBatch(table, [...unconfirmed]))
  }
  result.errors = push.errors
  if (result.errors > 0) {
    result.status = 'failed'
    result.error ??= {
      message: `${result.errors} ${pluralize(result.errors, 'record', 'records')} could not be pushed.`,
    }
  }
  if (result.pushed > 0 || result.errors > 0) {
    log.debug(`Pushed ${table}: ${result.pushed} records, ${result.errors} errors`)
  }
  return result
}

/** Leaves links to the next cycle whose images the backend doesn't have yet. Returns the others. */
async function postponeLinksWithoutImage(push: TablePush, links: LocalSyncRecord[]): Promise<LocalSyncRecord[]> {
  const imageIds = new Set(links.map((link) => link.attachment_id))
  const images = await fetchRemoteTimes(push.session, 'entry_attachments', [...imageIds])
  const isOnBackend = (link: LocalSyncRecord) => images.has(String(link.attachment_id))
  for (const link of links) if (!isOnBackend(link)) push.postpone(link)
  return links.filter(isOnBackend)
}

/** Ends the cycle if a request to the main process fails. */
async function makeErrorFatal<Result>(action: string, table: SyncedTable, request: Promise<Result>): Promise<Result> {
  try {
    return await request
  } catch (error) {
    throw fatalSyncError(`Failed to ${action} for ${table}`, error)
  }
}
