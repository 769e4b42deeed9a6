/** Finds the entries that have to be analysed, and deletes what an earlier analysis has made from them. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EntryAnalysisRow } from '#db/records/journal.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { EntryAnalysisStatusRow } from '#shared/analysis.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getActiveUserId, getDatabase, NO_OPEN_JOURNAL } from '../db/connection.ts'
import { CURRENT_ENTRY_ANALYSIS_VERSION } from './analysis-version.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { invalidateEntryThreadSummaries, invalidateThreadSummariesDuringPull } from './invalidation.ts'
import { deleteMoments, deleteMomentsByEntryId } from './moments.ts'
import { clearReservations, RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { nextWriteTime, notifyLocalWrite, tombstoneRowsBy, updateRow } from './records.ts'
import { getLinkedThreadIds } from './relations.ts'
import { deleteOrphanedThreads } from './threads.ts'

const log = createLogger('EntryAnalysisOps')

export interface AnalysisEntry {
  entryId: string
  entryDate: DayKey
}

/**
 * SQL condition for entries whose text this device can decrypt. This device must not analyse the others: without a
 * text, it would find no moments, and delete those that another device has found.
 */
export const HAS_READABLE_TEXT = `content is not null
  and entries.id not in (select row_id from unreadable_fields where table_name = 'entries' and field = 'content')`

/**
 * Returns the finished entries that have to be analysed, the oldest day first. This includes entries whose analysis was
 * interrupted, but not those whose analysis failed: they wait until the user starts them again.
 */
export function getPendingAutoAnalysisEntries(): AnalysisEntry[] {
  const isNotAnalysedYet = "coalesce(status, 'idle') in ('idle', 'running')"
  const isForThisDevice = `entries.id not in ${RESERVED_FOR_OTHER_DEVICES}`
  return selectEntries(`is_finished and ${isNotAnalysedYet} and ${isForThisDevice}`, { withText: true })
}

/** Returns the entries that were analysed by an older version. The user can have them analysed again. */
export function getOutdatedAnalysisRows(onlyIds?: string[]): AnalysisEntry[] {
  const isOutdated = `status = 'done' and version < ${CURRENT_ENTRY_ANALYSIS_VERSION}`
  return selectEntries(`is_finished and ${isOutdated}`, { onlyIds, withText: true })
}

/** Returns the entries that change when all days are reset to drafts. */
export function getAnalysisResetEntries(onlyIds?: string[]): AnalysisEntry[] {
  return selectEntries('is_finished or entry_analysis.id is not null', { onlyIds })
}

/**
 * Returns the entries that meet an SQL condition, the oldest day first. With `withText`, entries without readable text
 * are left out. This is checked last, because it is slow: SQLite has to read the rows that contain the long texts.
 */
function selectEntries(
  condition: string,
  { onlyIds, withText = false }: { onlyIds?: string[]; withText?: boolean },
): AnalysisEntry[] {
  const hasChosenId = onlyIds ? 'and entries.id in (select value from json_each(@among))' : ''
  const onlyWithReadableText = withText ? `join entries on entries.id = entryId where ${HAS_READABLE_TEXT}` : ''
  return getDatabase()
    .prepare<{ among: string }, AnalysisEntry>(`
      with chosen as materialized (
        select entries.id as entryId, entry_date as entryDate from entries
        left join entry_analysis on entry_id = entries.id and entry_analysis.deleted_at is null
        where entries.deleted_at is null and (${condition}) ${hasChosenId})
      select chosen.* from chosen ${onlyWithReadableText} order by entryDate`)
    .all({ among: JSON.stringify(onlyIds ?? []) })
}

export interface EntrySchedulingInfo {
  /** Null if the day has no text. */
  entryId: string | null
  isFinished: boolean
  analysisStatus: EntryAnalysisRow['status'] | null
  /** Number of entries that are analysed before this one. 0 if this entry isn't waiting. */
  pendingCountBefore: number
}

const NO_ENTRY_INFO: EntrySchedulingInfo = {
  entryId: null,
  isFinished: false,
  analysisStatus: null,
  pendingCountBefore: 0,
}

export function getEntrySchedulingInfo(day: DayKey): EntrySchedulingInfo {
  return readSchedulingInfos([day]).get(day) ?? NO_ENTRY_INFO
}

/**
 * Returns a function that looks up the scheduling info of any of these days. The list of entries that wait for their
 * analysis is read only once, not for each day.
 */
export function createSchedulingInfoLookup(days: DayKey[]): (day: DayKey) => EntrySchedulingInfo {
  const infoByDay = readSchedulingInfos(days)
  return (day) => infoByDay.get(day) ?? NO_ENTRY_INFO
}

/** Returns the scheduling info of these days. Days whose text is empty or can't be decrypted are left out. */
function readSchedulingInfos(days: DayKey[]): Map<DayKey, EntrySchedulingInfo> {
  const entries = getDatabase()
    .prepare<[string], { id: string; day: DayKey; isFinished: 0 | 1; status: EntryAnalysisRow['status'] | null }>(`
      select entries.id, entry_date as day, is_finished as isFinished, status from entries
      left join entry_analysis on entry_id = entries.id and entry_analysis.deleted_at is null
      where entry_date in (select value from json_each(?)) and ${HAS_READABLE_TEXT} and entries.deleted_at is null`)
    .all(JSON.stringify(days))
  // Read the list of waiting entries only if one of these days can be in it. A draft is never in the list, and the
  // window asks for this info each time a draft is saved.
  const mayWait = entries.some(({ isFinished, status }) => isFinished === 1 && status !== 'done')
  const pendingEntries = mayWait ? getPendingAutoAnalysisEntries() : []
  const queuePositions = new Map(pendingEntries.map(({ entryId }, position) => [entryId, position]))
  const infoByDay = new Map<DayKey, EntrySchedulingInfo>()
  for (const { id, day, isFinished, status } of entries) {
    const pendingCountBefore = queuePositions.get(id) ?? 0
    infoByDay.set(day, { entryId: id, isFinished: isFinished === 1, analysisStatus: status, pendingCountBefore })
  }
  return infoByDay
}

export function getEntryDateById(entryId: string): DayKey | null {
  const day = getDatabase()
    .prepare<[string], DayKey>('select entry_date from entries where id = ? and deleted_at is null')
    .pluck()
    .get(entryId)
  return day ?? null
}

export function getByEntryIds(entryIds: string[]): EntryAnalysisStatusRow[] {
  return getDatabase()
    .prepare<[string], EntryAnalysisStatusRow>(`
      select entry_id, status from entry_analysis
      where entry_id in (select value from json_each(?)) and deleted_at is null`)
    .all(JSON.stringify(entryIds))
}

export function getActiveAnalysisJobCount(): number {
  return getDatabase()
    .prepare<[], number>("select count(*) from entry_analysis where status = 'running' and deleted_at is null")
    .pluck()
    .get() as number
}

export interface DeletedAnalysisResults {
  analysisDeleted: number
  relationsDeleted: number
  momentsDeleted: number
  threadsDeleted: number
  /** The months whose chapters are now outdated. Pass them to `notifyLocalWrite`. */
  staleMonths: SynthesisPeriod[]
}

/**
 * Deletes everything that the analysis has made from these entries, and threads that have no moments left. Call this
 * inside a transaction. Set `isDuringPull` if the threads themselves may not have been pulled yet.
 */
export function deleteAnalysisResults(
  entries: AnalysisEntry[],
  now: string,
  { isDuringPull = false } = {},
): DeletedAnalysisResults {
  const threadIds = new Set<string>()
  const deleted = { analysisDeleted: 0, relationsDeleted: 0, momentsDeleted: 0 }
  for (const { entryId } of entries) {
    const linkedThreadIds = getLinkedThreadIds('entry_id', entryId)
    for (const threadId of linkedThreadIds) threadIds.add(threadId)
    if (isDuringPull) invalidateThreadSummariesDuringPull(linkedThreadIds)
    else invalidateEntryThreadSummaries(entryId, now)
    // Don't call `deleteRelationsByMomentId` here. It would also mark the moments for an update by the AI, although
    // they are deleted next.
    deleted.relationsDeleted += tombstoneRowsBy('relations', 'entry_id', [entryId], now)
    deleted.momentsDeleted += deleteMomentsByEntryId(entryId, now)
    deleted.analysisDeleted += deleteByEntryId(entryId, now)
  }
  const threadsDeleted = deleteOrphanedThreads([...threadIds], now)
  const days = entries.map(({ entryDate }) => entryDate)
  return { ...deleted, threadsDeleted, staleMonths: markSynthesesStaleForEntryDatesInTransaction(days, now) }
}

/**
 * Deletes the moments of an entry that aren't synced yet. Sync calls this when another device has deleted the entry's
 * analysis. That device could only delete the moments that it knew.
 */
export function deleteUnsyncedMoments(entryId: string, now: string): void {
  const momentIds = getDatabase()
    .prepare<[string], string>(`
      select id from moments where entry_id = ? and sync_status <> 'synced' and deleted_at is null`)
    .pluck()
    .all(entryId)
  if (momentIds.length === 0) return
  const threadIds = momentIds.flatMap((id) => getLinkedThreadIds('moment_id', id))
  invalidateThreadSummariesDuringPull(threadIds)
  tombstoneRowsBy('relations', 'moment_id', momentIds, now)
  deleteMoments(momentIds, now)
  deleteOrphanedThreads(threadIds, now)
}

/**
 * Deletes the row of an entry in `entry_analysis`. If the entry is still being analysed, that analysis can't store its
 * results any more.
 */
function deleteByEntryId(entryId: string, now: string): number {
  getDatabase().prepare('delete from analysis_checkpoints where entry_id = ?').run(entryId)
  return tombstoneRowsBy('entry_analysis', 'entry_id', [entryId], now)
}

export interface AnalysisResetResult extends Omit<DeletedAnalysisResults, 'staleMonths'> {
  entryIds: string[]
}

/**
 * Deletes all analyses that an older version of the program has made. The entries stay finished, so the program
 * analyses them again at once.
 */
export async function resetOutdatedAnalyses(): Promise<AnalysisResetResult> {
  const { entryIds, ...deleted } = await resetAnalysisRows(getOutdatedAnalysisRows)
  const counts = { count: entryIds.length, currentVersion: CURRENT_ENTRY_ANALYSIS_VERSION, ...deleted }
  log.info('Former-version analyses reset for manual rebuild', counts)
  return { entryIds, ...deleted }
}

export async function resetAllAnalysesToDrafts(): Promise<AnalysisResetResult> {
  const { entryIds, ...deleted } = await resetAnalysisRows(getAnalysisResetEntries, { toDrafts: true })
  log.info('All analyzed entries reset to drafts for development', { count: entryIds.length, ...deleted })
  return { entryIds, ...deleted }
}

/**
 * Deleting the analyses of a ten-year journal takes many seconds. After each batch, the main process can respond to
 * requests from the window.
 */
const ENTRIES_PER_BATCH = 5

/**
 * Deletes the analyses of all entries that `findEntries` returns, a few in each transaction. Entries that no longer
 * match when their turn comes are skipped. Throws if the journal is locked in the meantime; the remaining entries then
 * keep their analyses.
 */
async function resetAnalysisRows(
  findEntries: (onlyIds?: string[]) => AnalysisEntry[],
  { toDrafts = false } = {},
): Promise<AnalysisResetResult> {
  const userId = getActiveUserId()
  const remainingIds = findEntries().map(({ entryId }) => entryId)
  const resetIds: string[] = []
  const deletedResults: DeletedAnalysisResults[] = []
  try {
    while (remainingIds.length > 0) {
      if (getActiveUserId() !== userId) throw new Error(NO_OPEN_JOURNAL)
      const nextIds = remainingIds.splice(0, ENTRIES_PER_BATCH)
      const batch = findEntries(nextIds)
      deletedResults.push(resetAnalysesOfBatch(batch, toDrafts))
      resetIds.push(...batch.map(({ entryId }) => entryId))
      await nextTurn()
    }
  } finally {
    const staleMonths = deletedResults.flatMap((deleted) => deleted.staleMonths)
    if (resetIds.length > 0) notifyLocalWrite('analysis reset', staleMonths)
  }
  return { entryIds: resetIds, ...sumDeletedRows(deletedResults) }
}

function sumDeletedRows(deletedResults: DeletedAnalysisResults[]): Omit<DeletedAnalysisResults, 'staleMonths'> {
  const totals = { analysisDeleted: 0, relationsDeleted: 0, momentsDeleted: 0, threadsDeleted: 0 }
  for (const deleted of deletedResults) {
    totals.analysisDeleted += deleted.analysisDeleted
    totals.relationsDeleted += deleted.relationsDeleted
    totals.momentsDeleted += deleted.momentsDeleted
    totals.threadsDeleted += deleted.threadsDeleted
  }
  return totals
}

function resetAnalysesOfBatch(entries: AnalysisEntry[], toDrafts: boolean): DeletedAnalysisResults {
  const entryIds = entries.map(({ entryId }) => entryId)
  const now = nextWriteTime()
  return getDatabase().transaction(() => {
    if (toDrafts) {
      for (const entryId of entryIds) updateRow('entries', entryId, { is_finished: false }, now)
    }
    // Some of these entries may be reserved for another device, which won't analyse them again. So this device has to
    // do it.
    clearReservations(entryIds)
    return deleteAnalysisResults(entries, now)
  })()
}
