/** How far the analysis of each entry is, and how everything that it made is taken back. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EntryAnalysisRow } from '#db/records/journal.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { EntryAnalysisStatusRow } from '#shared/analysis.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getActiveUserId, getDatabase, NO_OPEN_JOURNAL } from '../db/connection.ts'
import { CURRENT_ENTRY_ANALYSIS_VERSION } from './analysis-version.ts'
import { invalidateEntryThreadSummaries, invalidateMomentThreadSummaries } from './invalidation.ts'
import { deleteMoments, deleteMomentsByEntryId } from './moments.ts'
import { clearReservations, RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { nextWriteTime, notifyLocalWrite, tombstoneRowsBy, updateRow } from './records.ts'
import { getThreadIdsWhere } from './relations.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './staleness.ts'
import { deleteOrphanedThreads } from './threads.ts'

const log = createLogger('EntryAnalysisOps')

export interface AnalysisEntry {
  entryId: string
  entryDate: DayKey
}

/** What this device can't read, another one may: it would lose its moments to an analysis of nothing. */
const HAS_TEXT = `content is not null
  and entries.id not in (select row_id from unreadable_fields where table_name = 'entries' and field = 'content')`

/**
 * Finished entries that wait for their analysis, oldest day first. One whose analysis broke off waits again; one whose
 * analysis failed does only when the user asks for it.
 */
export function getPendingAutoAnalysisEntries(): AnalysisEntry[] {
  const isWaiting = `coalesce(status, 'idle') in ('idle', 'running') and entries.id not in ${RESERVED_FOR_OTHER_DEVICES}`
  return selectEntries(`is_finished and ${isWaiting}`, { withText: true })
}

/** Analyses of an older kind, which the user may have redone. */
export function getOutdatedAnalysisRows(among?: string[]): AnalysisEntry[] {
  const condition = `status = 'done' and version < ${CURRENT_ENTRY_ANALYSIS_VERSION}`
  return selectEntries(`is_finished and ${condition}`, { among, withText: true })
}

/** Everything that a reset to drafts changes. */
export function getAnalysisResetEntries(among?: string[]): AnalysisEntry[] {
  return selectEntries('is_finished or entry_analysis.id is not null', { among })
}

/** Whether a day has a text is the last thing to ask, since its row is as long as that text. */
function selectEntries(condition: string, { among, withText = false }: { among?: string[]; withText?: boolean } = {}) {
  return getDatabase()
    .prepare<{ among: string }, AnalysisEntry>(`
      with chosen as materialized (
        select entries.id as entryId, entry_date as entryDate from entries
        left join entry_analysis on entry_id = entries.id and entry_analysis.deleted_at is null
        where entries.deleted_at is null and (${condition})
          ${among ? 'and entries.id in (select value from json_each(@among))' : ''})
      select chosen.* from chosen ${withText ? `join entries on entries.id = entryId where ${HAS_TEXT}` : ''}
      order by entryDate`)
    .all({ among: JSON.stringify(among ?? []) })
}

export interface EntrySchedulingInfo {
  /** Null for a day without text. */
  entryId: string | null
  isFinished: boolean
  analysisStatus: EntryAnalysisRow['status'] | null
  /** How many entries come first; 0 when it does not wait. */
  pendingCountBefore: number
}

const NO_ENTRY: EntrySchedulingInfo = { entryId: null, isFinished: false, analysisStatus: null, pendingCountBefore: 0 }

export function getEntrySchedulingInfo(day: DayKey): EntrySchedulingInfo {
  return getEntrySchedulingInfos([day])(day)
}

/** Of many days at once. All that wait are read once for all of them. */
export function getEntrySchedulingInfos(days: DayKey[]): (day: DayKey) => EntrySchedulingInfo {
  const entries = getDatabase()
    .prepare<[string], { id: string; day: DayKey; isFinished: 0 | 1; status: EntryAnalysisRow['status'] | null }>(`
      select entries.id, entry_date as day, is_finished as isFinished, status from entries
      left join entry_analysis on entry_id = entries.id and entry_analysis.deleted_at is null
      where entry_date in (select value from json_each(?)) and ${HAS_TEXT} and entries.deleted_at is null`)
    .all(JSON.stringify(days))
  // A draft waits for nothing, and the window asks about it after each save.
  const mayWait = entries.some(({ isFinished, status }) => isFinished === 1 && status !== 'done')
  const places = new Map((mayWait ? getPendingAutoAnalysisEntries() : []).map(({ entryId }, place) => [entryId, place]))
  const byDay = new Map(
    entries.map(({ id, day, isFinished, status }): [DayKey, EntrySchedulingInfo] => {
      const pendingCountBefore = places.get(id) ?? 0
      return [day, { entryId: id, isFinished: isFinished === 1, analysisStatus: status, pendingCountBefore }]
    }),
  )
  return (day) => byDay.get(day) ?? NO_ENTRY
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

export interface Forgotten {
  analysisDeleted: number
  relationsDeleted: number
  momentsDeleted: number
  threadsDeleted: number
  /** For `notifyLocalWrite`. */
  staleMonths: SynthesisPeriod[]
}

/**
 * Takes back what the analysis made of these entries, and the threads that then lead nowhere. Runs inside the caller's
 * transaction. The moments go with their relations, so none of them is queued again.
 */
export function forgetAnalyses(entries: AnalysisEntry[], now: string): Forgotten {
  const threadIds = new Set<string>()
  const forgotten = { analysisDeleted: 0, relationsDeleted: 0, momentsDeleted: 0 }
  for (const { entryId } of entries) {
    for (const threadId of getThreadIdsWhere('entry_id', entryId)) threadIds.add(threadId)
    invalidateEntryThreadSummaries(entryId, now)
    forgotten.relationsDeleted += tombstoneRowsBy('relations', 'entry_id', [entryId], now)
    forgotten.momentsDeleted += deleteMomentsByEntryId(entryId, now)
    forgotten.analysisDeleted += deleteByEntryId(entryId, now)
  }
  const threadsDeleted = deleteOrphanedThreads([...threadIds], now)
  const days = entries.map(({ entryDate }) => entryDate)
  return { ...forgotten, threadsDeleted, staleMonths: markSynthesesStaleForEntryDatesInTransaction(days, now) }
}

/**
 * A step of sync: another device has taken back the analysis, or begun it anew. It could only delete what it knew of, and not
 * what has been found here since.
 */
export function forgetUnsyncedMoments(entryId: string, now: string): void {
  const ids = getDatabase()
    .prepare<[string], string>(`
      select id from moments where entry_id = ? and sync_status <> 'synced' and deleted_at is null`)
    .pluck()
    .all(entryId)
  if (ids.length === 0) return
  const threadIds = ids.flatMap((id) => getThreadIdsWhere('moment_id', id))
  for (const id of ids) invalidateMomentThreadSummaries(id, now)
  tombstoneRowsBy('relations', 'moment_id', ids, now)
  deleteMoments(ids, now)
  deleteOrphanedThreads(threadIds, now)
}

/** An attempt that is still running finds its row gone and stores nothing. */
function deleteByEntryId(entryId: string, now: string): number {
  getDatabase().prepare('delete from analysis_checkpoints where entry_id = ?').run(entryId)
  return tombstoneRowsBy('entry_analysis', 'entry_id', [entryId], now)
}

export interface AnalysisResetResult extends Omit<Forgotten, 'staleMonths'> {
  entryIds: string[]
}

/** The entries stay finished, so that they can be analysed again at once. */
export async function resetOutdatedAnalyses(): Promise<AnalysisResetResult> {
  const { entryIds, ...deleted } = await resetAnalyses(getOutdatedAnalysisRows)
  const counts = { count: entryIds.length, currentVersion: CURRENT_ENTRY_ANALYSIS_VERSION, ...deleted }
  log.info('Former-version analyses reset for manual rebuild', counts)
  return { entryIds, ...deleted }
}

export async function resetAllAnalysesToDrafts(): Promise<AnalysisResetResult> {
  const { entryIds, ...deleted } = await resetAnalyses(getAnalysisResetEntries, { toDrafts: true })
  log.info('All analyzed entries reset to drafts for development', { count: entryIds.length, ...deleted })
  return { entryIds, ...deleted }
}

/** Ten years take many seconds, and the window is served in between. */
const ENTRIES_AT_ONCE = 5

/**
 * A few entries in each transaction. One that has changed since they were listed stays as it is, and so does the rest when
 * the journal is locked meanwhile.
 */
async function resetAnalyses(
  select: (among?: string[]) => AnalysisEntry[],
  { toDrafts = false } = {},
): Promise<AnalysisResetResult> {
  const userId = getActiveUserId()
  const waiting = select().map(({ entryId }) => entryId)
  const entryIds: string[] = []
  const months: SynthesisPeriod[] = []
  const sums = { analysisDeleted: 0, relationsDeleted: 0, momentsDeleted: 0, threadsDeleted: 0 }
  try {
    while (waiting.length > 0) {
      if (getActiveUserId() !== userId) throw new Error(NO_OPEN_JOURNAL)
      const entries = select(waiting.splice(0, ENTRIES_AT_ONCE))
      const now = nextWriteTime()
      const { staleMonths, ...deleted } = getDatabase().transaction(() => {
        if (toDrafts) for (const { entryId } of entries) updateRow('entries', entryId, { is_finished: false }, now)
        clearReservations(entries.map(({ entryId }) => entryId)) // who analysed them before will not do it again
        return forgetAnalyses(entries, now)
      })()
      entryIds.push(...entries.map(({ entryId }) => entryId))
      months.push(...staleMonths)
      for (const what of Object.keys(sums) as (keyof typeof sums)[]) sums[what] += deleted[what]
      await nextTurn()
    }
  } finally {
    if (entryIds.length > 0) notifyLocalWrite('analysis reset', months)
  }
  return { entryIds, ...sums }
}
