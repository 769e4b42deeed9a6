/** Everything that the backend has got since this device last asked, table by table and in the order of its times. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fatalSyncError, getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import {
  APPLY_SIZE,
  type MissingRow,
  type PulledApplyResult,
  type PulledRecord,
  type SyncCursor,
  type TablePullResult,
} from '#services/sync/worker-messages.ts'
import { SYNC_TABLES, type SyncTableConfig } from '#shared/sync-tables.ts'
import { isCycleFatalLocalError, isCycleFatalRemoteError } from './errors.ts'
import type { RemoteRow } from './field-encryption.ts'
import { pagesAhead, readInPortions } from './pages-ahead.ts'
import { rowsAtOnce } from './rows-at-once.ts'
import { assertKeyOpensJournal, type SyncSession } from './session.ts'

const log = createLogger('Pull')

const PAGE_SIZE = 200

/** A place in a table's order on the backend. */
export interface Position {
  updatedAt: string
  /** Missing when everything up to this time has been read. */
  id?: string
}

export interface PulledTable {
  result: TablePullResult
  /** The last row that this device has seen. A push replaces nothing that came later. */
  seen: Position | null
  /** Where the next cycle goes on. */
  cursor: Position | null
  /** Every row that came. */
  ids: Set<string>
}

export interface PullOptions {
  /** Nothing that is older can still arrive, so a quiet table is read from here. */
  cursorWatermark: string | null
  /** Reads every table whole and leaves it to the caller to store how far it got. */
  fromStart?: boolean
}

export async function pullAllTables(
  session: SyncSession,
  options: PullOptions,
): Promise<Map<SyncedTable, PulledTable>> {
  const tables = new Map<SyncedTable, PulledTable>()
  for (const table of SYNC_TABLES) {
    const failedDependencies = table.dependencies.filter((name) => tables.get(name)?.result.status !== 'success')
    tables.set(table.name, await pullOrExplain(session, table, failedDependencies, options))
  }
  await session.journal.finishPull(resultsOf(tables))
  return tables
}

export const resultsOf = (tables: Map<SyncedTable, PulledTable>) => [...tables.values()].map(({ result }) => result)

async function pullOrExplain(
  session: SyncSession,
  table: SyncTableConfig,
  failedDependencies: SyncedTable[],
  options: PullOptions,
): Promise<PulledTable> {
  const nothing = { table: table.name, pulled: 0, conflicts: 0, waiting: 0 }
  const without = (result: TablePullResult): PulledTable => ({ result, seen: null, cursor: null, ids: new Set() })
  if (failedDependencies.length > 0) {
    log.warn('Skipping pull because dependencies did not complete', { table: table.name, failedDependencies })
    return without({ ...nothing, status: 'skipped', failedDependencies })
  }
  try {
    return await pullTable(session, table, options)
  } catch (error) {
    if (isCycleFatalRemoteError(error)) throw fatalSyncError(`Fatal error pulling ${table.name}`, error)
    const issue = getSyncIssue(error)
    log.error('Table pull failed', { table: table.name, error: issue.message, code: issue.code })
    return without({ ...nothing, status: 'failed', error: issue })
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
  let seen = start
  /** The last row before the first that still waits for another. */
  let beforeWaiting: Position | null | undefined

  const request = (last: RemoteRow | null, limit: number) =>
    requestRows(session, table, last ? { updatedAt: last.updated_at, id: last.id } : start, limit)
  const read = (last: RemoteRow | null) =>
    readInPortions(PAGE_SIZE, last, request).catch((error) => {
      if (!isCycleFatalRemoteError(error)) throw error
      throw fatalSyncError(`Remote access failed while pulling ${name}`, error)
    })
  for await (const page of pagesAhead(PAGE_SIZE, read)) {
    const answer = await applyPage(session, name, page)
    result.pulled += answer.applied
    result.conflicts += answer.conflicts
    result.waiting += answer.waiting.length
    const waiting = new Set(answer.waiting)
    for (const { id, updated_at } of page) {
      if (waiting.has(id) && beforeWaiting === undefined) beforeWaiting = seen
      seen = { updatedAt: updated_at, id }
      ids.add(id)
    }
  }

  const cursor = beforeWaiting === undefined ? getCompletedPullCursor(seen, cursorWatermark) : beforeWaiting
  if (cursor && !fromStart) await storeCursor(session, name, cursor)
  const { pulled, conflicts, waiting } = result
  if (ids.size > 0) log.debug(`Pulled ${name}: ${pulled} records, ${conflicts} conflicts`, { waiting })
  return { result, seen, cursor, ids }
}

/** What waits for rows that are not here is tried once more, after these were brought. */
async function applyPage(session: SyncSession, table: SyncedTable, page: RemoteRow[]): Promise<PulledApplyResult> {
  const records = await readRows(session, table, page)
  if (records.some(({ unreadable }) => unreadable)) await assertKeyOpensJournal(session)
  const first = await applyRecords(session, table, records)
  if (first.waiting.length === 0) return first

  await bringRows(session, first.missing)
  const early = new Set(first.waiting)
  const again = await applyRecords(
    session,
    table,
    records.filter(({ row }) => early.has(row.id)),
  )
  return { ...again, applied: first.applied + again.applied, conflicts: first.conflicts + again.conflicts }
}

/**
 * A child can come before its parent: while this device reads one table after the other, others write. And a parent that was
 * deleted long ago may be forgotten here. So whatever rows refer to is asked for by its id, and has its own parents brought.
 */
async function bringRows(session: SyncSession, missing: MissingRow[]): Promise<void> {
  for (const { name, pullColumns } of SYNC_TABLES) {
    const ids = [...new Set(missing.filter(({ table }) => table === name).map(({ id }) => id))]
    while (ids.length > 0) {
      const some = ids.splice(0, 100) // as many as an address can hold
      const { data, error } = await session.client.from(name).select(pullColumns).in('id', some).retry(false)
      if (error) throw error
      await applyPage(session, name, data as unknown as RemoteRow[])
    }
  }
}

function requestRows({ client, userId }: SyncSession, table: SyncTableConfig, after: Position | null, limit: number) {
  const rows = client.from(table.name).select(table.pullColumns).eq('user_id', userId)
  const { updatedAt, id } = after ?? {}
  // The first condition seems needless, but only by that the backend finds the place without reading all rows before it.
  const rest = id
    ? rows.gte('updated_at', updatedAt).or(`updated_at.gt.${updatedAt},id.gt.${id}`)
    : updatedAt
      ? rows.gt('updated_at', updatedAt)
      : rows
  return rest.order('updated_at').order('id').limit(limit).retry(false)
}

/** Most cycles bring nothing, and never load what it takes to read a row. */
async function readRows(session: SyncSession, table: SyncedTable, rows: RemoteRow[]): Promise<PulledRecord[]> {
  const { toLocalSyncRecord } = await import('./pulled-row.ts')
  return rows.map((row) => toLocalSyncRecord(table, row, session))
}

async function applyRecords({ journal }: SyncSession, table: SyncedTable, records: PulledRecord[]) {
  const sum: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  const size = rowsAtOnce(table, APPLY_SIZE)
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

function getCompletedPullCursor(seen: Position | null, cursorWatermark: string | null): Position | null {
  if (!cursorWatermark || (seen && Date.parse(seen.updatedAt) >= Date.parse(cursorWatermark))) return seen
  return { updatedAt: cursorWatermark }
}

/** Whether a row with this time has been pulled. The backend writes its times so that they compare as texts. */
export function hasSeen(seen: Position | null, updatedAt: string): boolean {
  return seen !== null && updatedAt <= seen.updatedAt
}
