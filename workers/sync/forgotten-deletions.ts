/**
 * The backend keeps deleted rows for some months, so that every device hears of the deletions. Those from before its
 * garbage collection (GC) epoch may be gone, and the devices then remove theirs as well. A device that was offline for
 * longer has missed some deletions, and has to find out itself which rows are gone.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import { GC_META_KEY, NO_GC_EPOCH } from '#services/sync/worker-messages.ts'
import { getPullResults, type PulledTable, pullAllTables, storeCursor } from './pull.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('SyncWorker')

/** The server's clock may be set back by this much without this device missing a row. */
const CLOCK_TOLERANCE_MS = 24 * 3600_000
/** Rows in one request to the main process: when listing them, and when changing them. */
const LIST_BATCH_SIZE = 2000
export const RESOLVE_BATCH_SIZE = 100

export interface RemoteGcMetadata {
  gcEpoch: string
  /** All rows that are written from now on get a later time than this. */
  cursorWatermark: string
}

/** Returns null if the backend doesn't tell its epoch. This device then keeps all its deleted rows. */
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
  const updatedAt = Date.parse(row.updated_at)
  if (!Date.parse(row.gc_epoch) || !updatedAt) {
    log.warn('Server returned invalid GC metadata')
    return null
  }
  const watermark = new Date(updatedAt - CLOCK_TOLERANCE_MS).toISOString().replace('Z', '+00:00')
  return { gcEpoch: row.gc_epoch, cursorWatermark: watermark }
}

/** Whether the backend may have forgotten deletions that this device has never pulled. */
export async function hasMissedDeletions({ journal }: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<boolean> {
  for (const table of SYNCED_TABLES) {
    const { lastRemoteUpdatedAt } = await journal.getSyncCursor(table)
    if (lastRemoteUpdatedAt && Date.parse(lastRemoteUpdatedAt) < Date.parse(gcEpoch)) return true
  }
  return false
}

/**
 * Pulls every table from its start, and then handles the local rows that the backend doesn't have. Nothing is removed
 * before all tables have been pulled completely. The cursors are stored last, so that the next cycle starts again if
 * this one is interrupted.
 */
export async function pullAfterMissedDeletions(
  session: SyncSession,
  gc: RemoteGcMetadata,
): Promise<Map<SyncedTable, PulledTable>> {
  log.warn('Stale client detected; reading every table from its start', { gcEpoch: gc.gcEpoch })
  await preflightPullSchema(session.client, session.userId)
  const deletionLimit = await findDeletionLimit(session, gc)
  const tables = await pullAllTables(session, { cursorWatermark: gc.cursorWatermark, fromStart: true })
  if (getPullResults(tables).some(({ status }) => status !== 'success')) return tables

  for (const table of [...SYNCED_TABLES].reverse()) {
    const missing: string[] = []
    for await (const { id } of iterateSyncedRows(session, table)) if (!tables.get(table)?.ids.has(id)) missing.push(id)
    while (missing.length > 0)
      await session.journal.resolveMissingRows(table, missing.splice(0, RESOLVE_BATCH_SIZE), deletionLimit)
  }
  for (const [table, { cursor }] of tables) if (cursor) await storeCursor(session, table, cursor)
  return tables
}

/** With fewer days than this, it is possible that another device has deleted them all. */
const FEW_DAYS = 10

/**
 * Returns the time up to which rows that are missing on the backend count as deleted. This is normally the epoch.
 *
 * But if the backend has none of this journal's days, it may be empty or belong to another journal. This device would
 * then delete all its days, so this throws. With only a few days, another device may really have deleted them all. They
 * are pushed again: a deleted day may come back, but none is lost.
 */
async function findDeletionLimit(session: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<string> {
  const days: string[] = []
  for await (const { id, deleted_at } of iterateSyncedRows(session, 'entries')) if (!deleted_at) days.push(id)
  for (let index = 0; index < days.length; index += RESOLVE_BATCH_SIZE) {
    const batch = days.slice(index, index + RESOLVE_BATCH_SIZE)
    const { data, error } = await session.client.from('entries').select('id').in('id', batch).limit(1).retry(false)
    if (error) throw error
    if (data.length > 0) return gcEpoch
  }
  if (days.length >= FEW_DAYS) throw new Error('The backend holds none of the days of this journal')
  return days.length > 0 ? NO_GC_EPOCH : gcEpoch
}

/** Marks synced rows as dirty because the backend lacks them or their files. */
export const markForPush = ({ journal }: SyncSession, table: SyncedTable, ids: string[]) =>
  journal.resolveMissingRows(table, ids, NO_GC_EPOCH)

async function* iterateSyncedRows({ journal }: SyncSession, table: SyncedTable) {
  for (let last: string | null = null; ; ) {
    const rows = await journal.listSyncedRows(table, last, LIST_BATCH_SIZE)
    yield* rows
    last = rows.at(-1)?.id ?? null
    if (rows.length < LIST_BATCH_SIZE || last === null) return
  }
}

/**
 * Removes deleted rows from before the epoch from this device. Call this only after a cycle without failures: the
 * backend then knows everything that was deleted here.
 */
export async function removeOldDeletions({ journal }: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<void> {
  const done = await journal.getSyncCursor(GC_META_KEY)
  if (done.gcEpoch === gcEpoch) return
  while (await journal.garbageCollectLocal(gcEpoch));
  await journal.setGcEpoch(gcEpoch)
}
