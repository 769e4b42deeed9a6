/**
 * The backend remembers a deletion for some months. Up to its "epoch" it may have forgotten them, and this device may then
 * remove its own. A device that was away for longer never hears of some of them: it has to find out what is gone.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import { GC_META_KEY, NEVER } from '#services/sync/worker-messages.ts'
import { type PulledTable, pullAllTables, resultsOf, storeCursor } from './pull.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('SyncWorker')

/** What the server's clock may be set back by. */
const CLOCK_TOLERANCE_MS = 24 * 3600_000
/** Rows that are listed or settled at once. */
const LISTED = 2000
export const SETTLED = 100

export interface RemoteGcMetadata {
  gcEpoch: string
  /** Whatever is written from now on gets a later time. */
  cursorWatermark: string
}

/** Answers null when the backend doesn't say, and then nothing is forgotten. */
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

/** Whether deletions have been forgotten since this device last asked for news of some table. */
export async function wasAwayTooLong({ journal }: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<boolean> {
  for (const table of SYNCED_TABLES) {
    const { lastRemoteUpdatedAt } = await journal.getSyncCursor(table)
    if (lastRemoteUpdatedAt && Date.parse(lastRemoteUpdatedAt) < Date.parse(gcEpoch)) return true
  }
  return false
}

/**
 * Reads everything anew, and only then removes what was not there. How far each table was read is stored last: a cycle that
 * breaks off before has removed nothing that it did not know to be gone, and the next one begins again.
 */
export async function pullAfterAbsence(
  session: SyncSession,
  gc: RemoteGcMetadata,
): Promise<Map<SyncedTable, PulledTable>> {
  log.warn('Stale client detected; reading every table from its start', { gcEpoch: gc.gcEpoch })
  await preflightPullSchema(session.client, session.userId)
  const deletionLimit = await findDeletionLimit(session, gc)
  const tables = await pullAllTables(session, { cursorWatermark: gc.cursorWatermark, fromStart: true })
  if (resultsOf(tables).some(({ status }) => status !== 'success')) return tables

  for (const table of [...SYNCED_TABLES].reverse()) {
    const missing: string[] = []
    for await (const { id } of listSynced(session, table)) if (!tables.get(table)?.ids.has(id)) missing.push(id)
    while (missing.length > 0) await session.journal.settleMissingRows(table, missing.splice(0, SETTLED), deletionLimit)
  }
  for (const [table, { cursor }] of tables) if (cursor) await storeCursor(session, table, cursor)
  return tables
}

/** So few can all have been deleted on another device. */
const FEW_DAYS = 10

/**
 * Up to when a row that is missing on the backend counts as deleted. Another journal's backend, or an empty one, would have
 * this device take all of its days for deleted. Where they are so few that this can be true, they are pushed again instead:
 * a deleted day may come back, but none is lost.
 */
async function findDeletionLimit(session: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<string> {
  const days: string[] = []
  for await (const { id, deleted_at } of listSynced(session, 'entries')) if (!deleted_at) days.push(id)
  for (let index = 0; index < days.length; index += SETTLED) {
    const some = days.slice(index, index + SETTLED)
    const { data, error } = await session.client.from('entries').select('id').in('id', some).limit(1).retry(false)
    if (error) throw error
    if (data.length > 0) return gcEpoch
  }
  if (days.length >= FEW_DAYS) throw new Error('The backend holds none of the days of this journal')
  return days.length > 0 ? NEVER : gcEpoch
}

/** Synced rows that the backend lacks, or a part of them. */
export const pushAgain = ({ journal }: SyncSession, table: SyncedTable, ids: string[]) =>
  journal.settleMissingRows(table, ids, NEVER)

async function* listSynced({ journal }: SyncSession, table: SyncedTable) {
  for (let last: string | null = null; ; ) {
    const rows = await journal.listSyncedRows(table, last, LISTED)
    yield* rows
    last = rows.at(-1)?.id ?? null
    if (rows.length < LISTED || last === null) return
  }
}

/** After a cycle without any failure: everything that this device deleted has reached the others by way of the backend. */
export async function removeOldDeletions({ journal }: SyncSession, { gcEpoch }: RemoteGcMetadata): Promise<void> {
  const done = await journal.getSyncCursor(GC_META_KEY)
  if (done.gcEpoch === gcEpoch) return
  while (await journal.garbageCollectLocal(gcEpoch));
  await journal.setGcEpoch(gcEpoch)
}
