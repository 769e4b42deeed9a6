/**
 * Pulls the rows that were written on the backend since the last pull. Pulls one table after the other, and the oldest
 * changes first.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import {
  APPLY_BATCH_SIZE,
  type MissingRow,
  type PulledApplyResult,
  type PulledRecord,
  type TablePullResult,
} from '#services/sync/worker-messages.ts'
import { SYNC_TABLES, type SyncTableConfig } from '#shared/sync-tables.ts'
import { getBatchSize } from './batch-size.ts'
import { isCycleFatalLocalError, isCycleFatalRemoteError } from './errors.ts'
import type { RemoteRow } from './field-encryption.ts'
import { prefetchPages, readPage } from './paging.ts'
import { assertKeyDecryptsJournal, type SyncSession } from './session.ts'

const log = createLogger('Pull')

const PAGE_SIZE = 200

/** A position in a table on the backend, whose rows are sorted by time and id. */
export interface Position {
  updatedAt: string
  /** The id of the last row that was read. Missing if all rows up to `updatedAt` have been read. */
  id?: string
}

export interface PulledTable {
  result: TablePullResult
  /** The last row that was pulled. A push doesn't overwrite a row on the backend that was written after it. */
  lastPulled: Position | null
  /** Where the next cycle continues. */
  cursor: Position | null
  ids: Set<string>
}

export interface PullOptions {
  /**
   * A recent time on the backend's clock. All rows that are written there from now on get a later `updated_at`. The
   * next pull of a table can therefore start at this time, unless the table already has later rows. Null if the time
   * isn't known.
   */
  cursorWatermark: string | null
  /** Reads every table from its start instead of from the stored cursor. The caller has to store the new cursors. */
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
  await session.journal.cleanUpAndNotifyAfterPull(getPullResults(tables))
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
  if (failedDependencies.length > 0) {
    log.warn('Skipping pull because dependencies did not complete', { table: table.name, failedDependencies })
    return createEmptyPull(table.name, { status: 'skipped', failedDependencies })
  }
  try {
    return await pullTable(session, table, options)
  } catch (error) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Fatal error pulling ${table.name}`, error)
    const issue = getSyncIssue(error)
    log.error('Table pull failed', { table: table.name, error: issue.message, code: issue.code })
    return createEmptyPull(table.name, { status: 'failed', error: issue })
  }
}

function createEmptyPull(
  table: SyncedTable,
  reason: Pick<TablePullResult, 'status' | 'error' | 'failedDependencies'>,
): PulledTable {
  const result = { table, pulled: 0, conflicts: 0, waiting: 0, ...reason }
  return { result, lastPulled: null, cursor: null, ids: new Set() }
}

async function pullTable(
  session: SyncSession,
  table: SyncTableConfig,
  { cursorWatermark, fromStart = false }: PullOptions,
): Promise<PulledTable> {
  const { name } = table
  const result: TablePullResult = { table: name, status: 'success', pulled: 0, conflicts: 0, waiting: 0 }
  const ids = new Set<string>()
  const start = fromStart ? null : await readCursor(session, name)
  let lastPulled = start
  /**
   * Where the next cycle continues. If a row couldn't be stored because it refers to a missing row, the next cycle
   * continues right before the row that couldn't be stored.
   */
  let cursor = start
  for await (const page of fetchPages(session, table, start)) {
    const { applied, conflicts, waiting } = await storePage(session, name, page)
    for (const { id } of page) ids.add(id)
    lastPulled = getLastPosition(page) ?? lastPulled
    if (result.waiting === 0) cursor = getLastPosition(getRowsBeforeWaiting(page, waiting)) ?? cursor
    result.pulled += applied
    result.conflicts += conflicts
    result.waiting += waiting.length
  }
  if (result.waiting === 0) cursor = getCompletedPullCursor(lastPulled, cursorWatermark)
  if (cursor && !fromStart) await storeCursor(session, name, cursor)
  if (ids.size > 0) logPulledTable(result)
  return { result, lastPulled, cursor, ids }
}

/**
 * Returns the rows before the first one that has to wait. A row has to wait if it refers to a row that this device
 * doesn't have yet.
 */
function getRowsBeforeWaiting(page: RemoteRow[], waitingIds: string[]): RemoteRow[] {
  const firstWaiting = page.findIndex(({ id }) => waitingIds.includes(id))
  return firstWaiting === -1 ? page : page.slice(0, firstWaiting)
}

function getLastPosition(rows: RemoteRow[]): Position | undefined {
  const lastRow = rows.at(-1)
  return lastRow && { updatedAt: lastRow.updated_at, id: lastRow.id }
}

function logPulledTable({ table, pulled, conflicts, waiting }: TablePullResult) {
  log.debug(`Pulled ${table}: ${pulled} records, ${conflicts} conflicts`, { waiting })
}

/** Yields the rows of a table that follow a position, page by page. */
function fetchPages(session: SyncSession, table: SyncTableConfig, start: Position | null) {
  const request = (previousRow: RemoteRow | null, limit: number) => {
    const position = previousRow ? { updatedAt: previousRow.updated_at, id: previousRow.id } : start
    return requestRows(session, table, position, limit)
  }
  return prefetchPages(PAGE_SIZE, (previousRow: RemoteRow | null) =>
    readPage(PAGE_SIZE, previousRow, request).catch((error) => {
      if (!isCycleFatalRemoteError(error)) throw error
      throw fatalSyncError(`Remote access failed while pulling ${table.name}`, error)
    }),
  )
}

function requestRows({ client, userId }: SyncSession, table: SyncTableConfig, after: Position | null, limit: number) {
  let rows = client.from(table.name).select(table.pullColumns).eq('user_id', userId)
  if (after?.id) {
    // `gte` looks redundant, but lets the backend use its index instead of reading all earlier rows.
    rows = rows.gte('updated_at', after.updatedAt).or(`updated_at.gt.${after.updatedAt},id.gt.${after.id}`)
  } else if (after) {
    rows = rows.gt('updated_at', after.updatedAt)
  }
  return rows.order('updated_at').order('id').limit(limit).retry(false)
}

/**
 * Stores a page of rows. If some of them refer to rows that this device doesn't have, it fetches the missing rows and
 * tries again.
 */
async function storePage(session: SyncSession, table: SyncedTable, page: RemoteRow[]): Promise<PulledApplyResult> {
  const records = await toLocalSyncRecords(session, table, page)
  if (records.some(({ unreadable }) => unreadable)) await assertKeyDecryptsJournal(session)
  const firstAttempt = await storeRecords(session, table, records)
  if (firstAttempt.waiting.length === 0) return firstAttempt

  await fetchMissingParents(session, firstAttempt.missing)
  const waitingIds = new Set(firstAttempt.waiting)
  const waitingRecords = records.filter(({ row }) => waitingIds.has(row.id))
  const secondAttempt = await storeRecords(session, table, waitingRecords)
  return {
    ...secondAttempt,
    applied: firstAttempt.applied + secondAttempt.applied,
    conflicts: firstAttempt.conflicts + secondAttempt.conflicts,
  }
}

/**
 * Fetches rows that are missing on this device, although pulled rows refer to them. If the fetched rows refer to other
 * missing rows, `storePage` fetches those, too. Rows can be missing for two reasons: another device wrote them after
 * this one had pulled their table, or they were deleted so long ago that this device has removed them permanently.
 */
async function fetchMissingParents(session: SyncSession, missing: MissingRow[]): Promise<void> {
  for (const { name, pullColumns } of SYNC_TABLES) {
    const missingRows = missing.filter(({ table }) => table === name)
    const ids = [...new Set(missingRows.map(({ id }) => id))]
    while (ids.length > 0) {
      const batch = ids.splice(0, 100) // with more ids, the URL would be too long
      const { data, error } = await session.client.from(name).select(pullColumns).in('id', batch).retry(false)
      if (error) throw error
      await storePage(session, name, data as unknown as RemoteRow[])
    }
  }
}

/** Decrypts and converts rows. The code for this is only loaded when it is needed, since most cycles pull no rows. */
async function toLocalSyncRecords(
  session: SyncSession,
  table: SyncedTable,
  rows: RemoteRow[],
): Promise<PulledRecord[]> {
  const { toLocalSyncRecord } = await import('./pulled-row.ts')
  return rows.map((row) => toLocalSyncRecord(table, row, session))
}

/**
 * Sends the records to the main process, which stores them. Each request contains only a few records. Returns the
 * totals of all requests.
 */
async function storeRecords({ journal }: SyncSession, table: SyncedTable, records: PulledRecord[]) {
  const total: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  const batchSize = getBatchSize(table, APPLY_BATCH_SIZE)
  for (let index = 0; index < records.length; index += batchSize) {
    const batch = records.slice(index, index + batchSize)
    const result = await journal.applyPulledRecords(table, batch).catch((error) => {
      if (!isCycleFatalLocalError(error)) throw error
      throw fatalSyncError(`Failed to apply local records for ${table}`, error)
    })
    total.applied += result.applied
    total.conflicts += result.conflicts
    total.waiting.push(...result.waiting)
    total.missing.push(...result.missing)
  }
  return total
}

async function readCursor({ journal }: SyncSession, table: SyncedTable): Promise<Position | null> {
  try {
    const { lastRemoteUpdatedAt, lastRemoteId } = await journal.getSyncCursor(table)
    return lastRemoteUpdatedAt ? { updatedAt: lastRemoteUpdatedAt, id: lastRemoteId ?? undefined } : null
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

/**
 * Call this when all rows of a table have been pulled and stored. Returns the position from which the next pull of the
 * table continues. This is the last pulled row or the watermark (a recent time on the backend's clock), whichever is
 * later. Without the watermark, a table that hasn't changed for months would look as if this device had been offline
 * for months.
 */
function getCompletedPullCursor(lastPulled: Position | null, cursorWatermark: string | null): Position | null {
  if (!cursorWatermark) return lastPulled
  const isAfterWatermark = lastPulled && Date.parse(lastPulled.updatedAt) >= Date.parse(cursorWatermark)
  return isAfterWatermark ? lastPulled : { updatedAt: cursorWatermark }
}

/** Returns whether a row with this time has been pulled. The backend's times can be compared as strings. */
export function hasPulled(lastPulled: Position | null, updatedAt: string): boolean {
  return lastPulled !== null && updatedAt <= lastPulled.updatedAt
}
