/** Pulls what the backend has received since the last pull, table by table and in the order of the backend's times. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import {
  APPLY_BATCH_SIZE,
  type MissingRow,
  type PulledApplyResult,
  type PulledRecord,
  type SyncCursor,
  type TablePullResult,
} from '#services/sync/worker-messages.ts'
import { SYNC_TABLES, type SyncTableConfig } from '#shared/sync-tables.ts'
import { getBatchSize } from './batch-size.ts'
import { isCycleFatalLocalError, isCycleFatalRemoteError } from './errors.ts'
import type { RemoteRow } from './field-encryption.ts'
import { prefetchPages, readInPortions } from './paging.ts'
import { assertKeyDecryptsJournal, type SyncSession } from './session.ts'

const log = createLogger('Pull')

const PAGE_SIZE = 200

/** A position in a table on the backend, whose rows are sorted by time and id. */
export interface Position {
  updatedAt: string
  /** Missing if all rows up to this time have been read. */
  id?: string
}

export interface PulledTable {
  result: TablePullResult
  /** The last row that has been pulled. A push replaces no row that was written after it. */
  lastPulled: Position | null
  /** Where the next cycle continues. */
  cursor: Position | null
  /** Ids of all rows that were pulled. */
  ids: Set<string>
}

export interface PullOptions {
  /** No older row can appear any more. The next pull of a table without recent changes starts here. */
  cursorWatermark: string | null
  /** Reads every table from its start, and leaves it to the caller to store the cursors. */
  fromStart?: boolean
}

export async function pullAllTables(
  session: SyncSession,
  options: PullOptions,
): Promise<Map<SyncedTable, PulledTable>> {
  const tables = new Map<SyncedTable, PulledTable>()
  for (const table of SYNC_TABLES) {
    const failedDependencies = table.dependencies.filter((name) => tables.get(name)?.result.status !== 'success')
    tables.set(table.name, await tryPullTable(session, table, failedDependencies, options))
  }
  await session.journal.finishPull(getPullResults(tables))
  return tables
}

export const getPullResults = (tables: Map<SyncedTable, PulledTable>) =>
  [...tables.values()].map(({ result }) => result)

async function tryPullTable(
  session: SyncSession,
  table: SyncTableConfig,
  failedDependencies: SyncedTable[],
  options: PullOptions,
): Promise<PulledTable> {
  const nothing = { table: table.name, pulled: 0, conflicts: 0, waiting: 0 }
  const withoutRows = (result: TablePullResult): PulledTable => ({
    result,
    lastPulled: null,
    cursor: null,
    ids: new Set(),
  })
  if (failedDependencies.length > 0) {
    log.warn('Skipping pull because dependencies did not complete', { table: table.name, failedDependencies })
    return withoutRows({ ...nothing, status: 'skipped', failedDependencies })
  }
  try {
    return await pullTable(session, table, options)
  } catch (error) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Fatal error pulling ${table.name}`, error)
    const issue = getSyncIssue(error)
    log.error('Table pull failed', { table: table.name, error: issue.message, code: issue.code })
    return withoutRows({ ...nothing, status: 'failed', error: issue })
  }
}

async function pullTable(
  session: SyncSession,
  table: SyncTableConfig,
  { cursorWatermark, fromStart = false }: PullOptions,
): Promise<PulledTable> {
  const { name } = table
  const result: TablePullResult = { table: name, status: 'success', pulled: 0, conflicts: 0, waiting: 0 }
  const ids = new Set<string>()
  const start = fromStart ? null : toPosition(await readCursor(session, name))
  let lastPulled = start
  /** The position before the first row that waits for its parent. The next cycle continues there. */
  let positionBeforeWaiting: Position | null | undefined

  const request = (last: RemoteRow | null, limit: number) =>
    requestRows(session, table, last ? { updatedAt: last.updated_at, id: last.id } : start, limit)
  const read = (last: RemoteRow | null) =>
    readInPortions(PAGE_SIZE, last, request).catch((error) => {
      if (!isCycleFatalRemoteError(error)) throw error
      throw fatalSyncError(`Remote access failed while pulling ${name}`, error)
    })
  for await (const page of prefetchPages(PAGE_SIZE, read)) {
    const answer = await applyPage(session, name, page)
    result.pulled += answer.applied
    result.conflicts += answer.conflicts
    result.waiting += answer.waiting.length
    const waiting = new Set(answer.waiting)
    for (const { id, updated_at } of page) {
      if (waiting.has(id) && positionBeforeWaiting === undefined) positionBeforeWaiting = lastPulled
      lastPulled = { updatedAt: updated_at, id }
      ids.add(id)
    }
  }

  const cursor =
    positionBeforeWaiting === undefined ? getCompletedPullCursor(lastPulled, cursorWatermark) : positionBeforeWaiting
  if (cursor && !fromStart) await storeCursor(session, name, cursor)
  const { pulled, conflicts, waiting } = result
  if (ids.size > 0) log.debug(`Pulled ${name}: ${pulled} records, ${conflicts} conflicts`, { waiting })
  return { result, lastPulled, cursor, ids }
}

/** Stores a page of rows. If parents of some are missing, it fetches the parents and tries these rows once more. */
async function applyPage(session: SyncSession, table: SyncedTable, page: RemoteRow[]): Promise<PulledApplyResult> {
  const records = await decryptRows(session, table, page)
  if (records.some(({ unreadable }) => unreadable)) await assertKeyDecryptsJournal(session)
  const firstAttempt = await applyRecords(session, table, records)
  if (firstAttempt.waiting.length === 0) return firstAttempt

  await fetchMissingParents(session, firstAttempt.missing)
  const waitingIds = new Set(firstAttempt.waiting)
  const secondAttempt = await applyRecords(
    session,
    table,
    records.filter(({ row }) => waitingIds.has(row.id)),
  )
  return {
    ...secondAttempt,
    applied: firstAttempt.applied + secondAttempt.applied,
    conflicts: firstAttempt.conflicts + secondAttempt.conflicts,
  }
}

/**
 * Fetches the missing parents of pulled rows by their ids, and the parents of these in turn. Parents can be missing
 * because other devices write while this one reads one table after the other, or because they were deleted so long ago
 * that this device has removed them.
 */
async function fetchMissingParents(session: SyncSession, missing: MissingRow[]): Promise<void> {
  for (const { name, pullColumns } of SYNC_TABLES) {
    const ids = [...new Set(missing.filter(({ table }) => table === name).map(({ id }) => id))]
    while (ids.length > 0) {
      const batch = ids.splice(0, 100) // with more, the URL would be too long
      const { data, error } = await session.client.from(name).select(pullColumns).in('id', batch).retry(false)
      if (error) throw error
      await applyPage(session, name, data as unknown as RemoteRow[])
    }
  }
}

function requestRows({ client, userId }: SyncSession, table: SyncTableConfig, after: Position | null, limit: number) {
  const rows = client.from(table.name).select(table.pullColumns).eq('user_id', userId)
  const { updatedAt, id } = after ?? {}
  // `gte` looks redundant, but lets the backend use its index. Without it, all rows before this position would be read.
  const rest = id
    ? rows.gte('updated_at', updatedAt).or(`updated_at.gt.${updatedAt},id.gt.${id}`)
    : updatedAt
      ? rows.gt('updated_at', updatedAt)
      : rows
  return rest.order('updated_at').order('id').limit(limit).retry(false)
}

/** Decrypts rows. The code for this is only loaded when it is needed, since most cycles pull no rows. */
async function decryptRows(session: SyncSession, table: SyncedTable, rows: RemoteRow[]): Promise<PulledRecord[]> {
  const { toLocalSyncRecord } = await import('./pulled-row.ts')
  return rows.map((row) => toLocalSyncRecord(table, row, session))
}

async function applyRecords({ journal }: SyncSession, table: SyncedTable, records: PulledRecord[]) {
  const sum: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  const size = getBatchSize(table, APPLY_BATCH_SIZE)
  for (let index = 0; index < records.length; index += size) {
    try {
      const answer = await journal.applyPulledRecords(table, records.slice(index, index + size))
      sum.applied += answer.applied
      sum.conflicts += answer.conflicts
      sum.waiting.push(...answer.waiting)
      sum.missing.push(...answer.missing)
    } catch (error) {
      if (isCycleFatalLocalError(error)) throw fatalSyncError(`Failed to apply local records for ${table}`, error)
      throw error
    }
  }
  return sum
}

async function readCursor({ journal }: SyncSession, table: SyncedTable): Promise<SyncCursor> {
  try {
    return await journal.getSyncCursor(table)
  } catch (error) {
    throw fatalSyncError(`Failed to read local cursor for ${table}`, error)
  }
}

export async function storeCursor({ journal }: SyncSession, table: SyncedTable, { updatedAt, id }: Position) {
  try {
    await journal.updateSyncCursor(table, updatedAt, id)
  } catch (error) {
    throw fatalSyncError(`Failed to update local cursor for ${table}`, error)
  }
}

function toPosition({ lastRemoteUpdatedAt, lastRemoteId }: SyncCursor): Position | null {
  return lastRemoteUpdatedAt ? { updatedAt: lastRemoteUpdatedAt, id: lastRemoteId ?? undefined } : null
}

function getCompletedPullCursor(lastPulled: Position | null, cursorWatermark: string | null): Position | null {
  if (!cursorWatermark || (lastPulled && Date.parse(lastPulled.updatedAt) >= Date.parse(cursorWatermark)))
    return lastPulled
  return { updatedAt: cursorWatermark }
}

/** Whether a row with this time has been pulled. The backend's times can be compared as strings. */
export function hasPulled(lastPulled: Position | null, updatedAt: string): boolean {
  return lastPulled !== null && updatedAt <= lastPulled.updatedAt
}
