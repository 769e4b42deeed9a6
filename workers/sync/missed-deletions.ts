/**
 * The backend keeps deleted rows for some months, so that every device can pull the deletions. Its garbage collection
 * (GC) epoch says up to which time deleted rows may be gone. A device that was offline for longer has missed some
 * deletions, and has to find out itself which rows were deleted.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import { EPOCH_BEFORE_ALL_ROWS, GC_META_KEY } from '#services/sync/worker-messages.ts'
import { getPullResults, type PulledTable, pullAllTables, storeCursor } from './pull.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('SyncWorker')

/**
 * If the backend's clock is set back by at most this number of milliseconds, this device still doesn't miss any rows.
 */
const CLOCK_TOLERANCE_MS = 24 * 3600_000
/** The maximum number of rows that one request to the main process lists. */
const LIST_BATCH_SIZE = 2000
/** The maximum number of rows to change or look for in one request. */
const BATCH_SIZE = 100

export interface RemoteGcMetadata {
  gcEpoch: string
  /** All rows that are written on the backend after this request get a later `updated_at` than this. */
  cursorWatermark: string
}

/**
 * Returns the backend's metadata for garbage collection (GC), or null if it is missing or invalid. Without it, this
 * device keeps all its deleted rows.
 */
export async function fetchGcMetadata({ client }: SyncSession): Promise<RemoteGcMetadata | null> {
  const { data, error } = await client
    .from('gc_metadata')
    .select('gc_epoch,updated_at')
    .eq('id', 1)
    .limit(1)
    .retry(false)
  if (error) {
    log.warn('Failed to fetch GC metadata from server', { error: getSyncIssue(error).message })
    return null
  }
  const [row] = data
  if (!row) return null
  const metadata = parseRemoteGcMetadata(row)
  if (!metadata) log.warn('Server returned invalid GC metadata')
  return metadata
}

function parseRemoteGcMetadata(row: { gc_epoch: string; updated_at: string }): RemoteGcMetadata | null {
  const updatedAt = Date.parse(row.updated_at)
  const areDatesValid = Boolean(updatedAt && Date.parse(row.gc_epoch))
  if (!areDatesValid) return null
  return { gcEpoch: row.gc_epoch, cursorWatermark: toBackendTimestamp(updatedAt - CLOCK_TOLERANCE_MS) }
}

/** Returns a time as the backend writes it, because such times are compared as strings. */
const toBackendTimestamp = (time: number) => new Date(time).toISOString().replace('Z', '+00:00')

/**
 * Returns whether the last pull was so long ago that this device may have missed deletions. The backend removes deleted
 * rows permanently after some months.
 */
export async function hasMissedDeletions({ journal }: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<boolean> {
  for (const table of SYNCED_TABLES) {
    const { lastRemoteUpdatedAt } = await journal.getSyncCursor(table)
    if (lastRemoteUpdatedAt && Date.parse(lastRemoteUpdatedAt) < Date.parse(gcEpoch)) return true
  }
  return false
}

/**
 * Pulls every table from its start, and then handles the local rows that the backend doesn't have. No row is deleted
 * before all tables have been pulled completely. The cursors are stored last, so that the next cycle starts from the
 * beginning if this one is interrupted.
 */
export async function pullAfterMissedDeletions(
  session: SyncSession,
  gc: RemoteGcMetadata,
): Promise<Map<SyncedTable, PulledTable>> {
  log.warn('Stale client detected; reading every table from its start', { gcEpoch: gc.gcEpoch })
  await preflightPullSchema(session.client, session.userId)
  const deletionEpoch = await checkBackendAndGetDeletionEpoch(session, gc)
  const tables = await pullAllTables(session, { cursorWatermark: gc.cursorWatermark, fromStart: true })
  if (getPullResults(tables).some(({ status }) => status !== 'success')) return tables

  // Start with the tables that refer to others. A row can only be deleted after the rows that refer to it.
  for (const table of [...SYNCED_TABLES].reverse()) {
    const pulledIds = tables.get(table)?.ids ?? new Set()
    await deleteOrMarkMissingRows(session, table, pulledIds, deletionEpoch)
  }
  for (const [table, { cursor }] of tables) if (cursor) await storeCursor(session, table, cursor)
  return tables
}

/**
 * Handles the local rows that the backend doesn't have. Rows from before `deletionEpoch` were deleted on another
 * device, so they are deleted on this one, too. All other rows become dirty, so that they are pushed again.
 */
async function deleteOrMarkMissingRows(
  session: SyncSession,
  table: SyncedTable,
  pulledIds: Set<string>,
  deletionEpoch: string,
): Promise<void> {
  const missingIds: string[] = []
  for await (const { id } of iterateSyncedRows(session, table)) if (!pulledIds.has(id)) missingIds.push(id)
  for (const batch of splitIntoBatches(missingIds)) {
    await session.journal.deleteOrMarkAsDirty(table, batch, deletionEpoch)
  }
}

/**
 * If the backend has none of a journal's days, this is an error if the journal has at least this number of days. If it
 * has fewer, another device may really have deleted them all.
 */
const FEW_DAYS = 10

/**
 * Returns a time that decides what happens to local rows that are missing on the backend. Rows from before this time
 * count as deleted by another device, so they are deleted on this device, too. Later rows are pushed again. Normally,
 * this time is the backend's garbage collection (GC) epoch.
 *
 * If the backend has none of this journal's days, it may be empty or contain another journal. Then this function throws
 * an error, so that the days aren't deleted on this device. But if the journal has only a few days, another device may
 * really have deleted them all. Then this function returns a time before all rows, so that the days are pushed again.
 * This can bring back a deleted day, but no day is lost.
 */
async function checkBackendAndGetDeletionEpoch(session: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<string> {
  const dayIds: string[] = []
  for await (const { id, deleted_at } of iterateSyncedRows(session, 'entries')) if (!deleted_at) dayIds.push(id)
  const hasBackendLostAllDays = dayIds.length > 0 && !(await hasAnyDayOnBackend(session, dayIds))
  if (!hasBackendLostAllDays) return gcEpoch
  if (dayIds.length < FEW_DAYS) return EPOCH_BEFORE_ALL_ROWS
  throw new Error('The backend holds none of the days of this journal')
}

async function hasAnyDayOnBackend({ client }: SyncSession, dayIds: string[]): Promise<boolean> {
  for (const batch of splitIntoBatches(dayIds)) {
    const { data, error } = await client.from('entries').select('id').in('id', batch).limit(1).retry(false)
    if (error) throw error
    if (data.length > 0) return true
  }
  return false
}

/** Marks synced rows as dirty, because the backend doesn't have them or their files. */
export async function markForPush({ journal }: SyncSession, table: SyncedTable, ids: string[]): Promise<void> {
  for (const batch of splitIntoBatches(ids)) await journal.markLostRowsAsDirty(table, batch)
}

function* splitIntoBatches(ids: string[]) {
  for (let index = 0; index < ids.length; index += BATCH_SIZE) yield ids.slice(index, index + BATCH_SIZE)
}

async function* iterateSyncedRows({ journal }: SyncSession, table: SyncedTable) {
  let lastId: string | null = null
  while (true) {
    const rows = await journal.listSyncedRows(table, lastId, LIST_BATCH_SIZE)
    yield* rows
    lastId = rows.at(-1)?.id ?? null
    if (rows.length < LIST_BATCH_SIZE || lastId === null) return
  }
}

/**
 * Permanently removes from this device all rows that were soft-deleted before `gcEpoch`. Call this only after a
 * successful cycle: the backend then knows everything that was deleted on this device.
 */
export async function removeOldTombstones({ journal }: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<void> {
  const { gcEpoch: completedEpoch } = await journal.getSyncCursor(GC_META_KEY)
  if (completedEpoch === gcEpoch) return
  let hasMore = true
  while (hasMore) hasMore = await journal.garbageCollectLocal(gcEpoch)
  await journal.setGcEpoch(gcEpoch)
}
