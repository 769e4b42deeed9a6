/** Sends what changed on this device, table by table, and photos after all words. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { LocalSyncRecord, TablePushResult } from '#services/sync/worker-messages.ts'
import { pluralize } from '#shared/pluralize.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'
import { isCycleFatalRemoteError, isSchemaSyncError, isStorageError } from './errors.ts'
import { isTimeForPhotos } from './photo-files.ts'
import { sendPhotos } from './photo-push.ts'
import type { PulledTable } from './pull.ts'
import { rowsAtOnce } from './rows-at-once.ts'
import type { SyncSession } from './session.ts'
import { findRows, TablePush } from './table-push.ts'

const log = createLogger('Push')

const BATCH_SIZE = 100
const BATCHES_AT_ONCE = 3
/** A conversation is read in the order of the backend's times. Photos travel several at a time by themselves. */
const ORDERED_TABLES: SyncedTable[] = ['chat_messages', 'entry_attachments']

/** Only these have to do with images, and nothing else refers to them. */
const PHOTO_TABLES: SyncedTable[] = ['entry_attachments', 'moment_attachments', 'thread_attachments']
const TABLE_NAMES = SYNC_TABLES.map(({ name }) => name)

export async function pushAllTables(
  session: SyncSession,
  pulled: Map<SyncedTable, PulledTable>,
  onWordsSent: () => void,
): Promise<TablePushResult[]> {
  const left = new Set<unknown>()
  const results = new Map<SyncedTable, TablePushResult>()
  async function push(table: SyncedTable) {
    const arePhotosMissing = results.get('entry_attachments')?.isWaitingForPhotos ?? false
    results.set(table, await pushOrExplain(session, table, pulled.get(table), left, arePhotosMissing))
  }
  for (const table of TABLE_NAMES) if (!PHOTO_TABLES.includes(table)) await push(table)
  onWordsSent()
  for (const table of PHOTO_TABLES) {
    if (session.mode === 'upgrade') results.set(table, { table, status: 'success', pushed: 0, errors: 0 })
    else await push(table)
  }
  return TABLE_NAMES.map((name) => results.get(name) as TablePushResult)
}

async function pushOrExplain(
  session: SyncSession,
  table: SyncedTable,
  pulled: PulledTable | undefined,
  left: Set<unknown>,
  arePhotosMissing: boolean,
): Promise<TablePushResult> {
  const { status = 'missing', failedDependencies } = pulled?.result ?? {}
  if (!pulled || status !== 'success') {
    log.warn('Skipping push because pull did not complete', { table, pullStatus: status })
    const error = { code: 'pull_incomplete', message: 'Push skipped because pull did not complete safely.' }
    return { table, status: 'skipped', pushed: 0, errors: 0, error, ...(failedDependencies && { failedDependencies }) }
  }
  try {
    return await pushTable(new TablePush(session, table, pulled.seen, left), arePhotosMissing)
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
  const batchSize = rowsAtOnce(table, BATCH_SIZE)

  /** Answers whether more can follow. */
  async function sendBatch(rows: LocalSyncRecord[]): Promise<boolean> {
    if (table === 'entry_attachments') {
      const failures = await sendPhotos(push, rows)
      if (!failures) return true
      result.isWaitingForPhotos = true
      // A photo that has something wrong with it holds up no older ones. But where the backend fails, it would for all.
      return isTimeForPhotos(session) && !failures.some(isStorageError)
    }
    const isLink = PHOTO_TABLES.includes(table)
    await push.send(isLink && arePhotosMissing ? await leaveWithoutPhoto(push, rows) : rows)
    return true
  }

  async function sendBatches() {
    for (let isMore = true; isMore; ) {
      const rows = await inJournal('claim local rows', table, journal.claimDirtyRowsForPush(table, batchSize))
      if (rows.length === 0) return
      for (const { id } of rows) unconfirmed.add(id)
      try {
        isMore = (await sendBatch(rows)) && rows.length === batchSize
      } finally {
        const confirmed = push.acknowledged.splice(0)
        if (confirmed.length > 0) {
          await inJournal('mark local rows synced', table, journal.markSyncedBatch(table, confirmed))
        }
        for (const { id } of confirmed) unconfirmed.delete(id)
        // After pushed photos the next cycle follows at once. With those that every cycle repeats, that would never end.
        result.pushed += confirmed.filter(({ id }) => !session.imagesToRepeat.includes(id)).length
      }
    }
  }

  // While one batch is on its way, the next ones are encrypted. Only messages have to arrive in their order.
  const atOnce = ORDERED_TABLES.includes(table) ? 1 : BATCHES_AT_ONCE
  const ends = await Promise.allSettled(Array.from({ length: atOnce }, sendBatches))
  const failures = ends.flatMap((end) => (end.status === 'rejected' ? [end.reason] : []))
  for (const failure of failures) if (!isSchemaSyncError(failure)) throw failure
  const [schemaError] = failures
  if (schemaError) {
    push.errors++
    result.error = getSyncIssue(schemaError)
    const { message, code } = result.error
    log.error('Table push stopped after schema failure', { table, error: message, code })
  }

  // Not before, so that no row is claimed twice for the same failure.
  if (unconfirmed.size > 0) {
    await inJournal('reset local rows', table, journal.resetToDirtyBatch(table, [...unconfirmed]))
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

/** Answers the links whose image the backend has. */
async function leaveWithoutPhoto(push: TablePush, rows: LocalSyncRecord[]): Promise<LocalSyncRecord[]> {
  const images = new Set(rows.map((row) => row.attachment_id))
  const there = await findRows(push.session, 'entry_attachments', [...images])
  return rows.filter((row) => {
    const isThere = there.has(String(row.attachment_id))
    if (!isThere) push.leave(row)
    return isThere
  })
}

async function inJournal<Result>(what: string, table: SyncedTable, request: Promise<Result>): Promise<Result> {
  try {
    return await request
  } catch (error) {
    throw fatalSyncError(`Failed to ${what} for ${table}`, error)
  }
}
