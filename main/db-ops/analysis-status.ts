/**
 * The status of each entry's analysis, stored in the table `entry_analysis`. Each new attempt to analyse an entry gets
 * a new row. Its id tells whether a result belongs to the current attempt or to an earlier one.
 */

import type { EntryAnalysisRow } from '#db/records/journal.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { CURRENT_ENTRY_ANALYSIS_VERSION } from './analysis-version.ts'
import { type AnalysisEntry, deleteAnalysisResults } from './entry-analysis.ts'
import { clearReservations, wasReservedForOtherDevice } from './other-device-reservations.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

type Status = EntryAnalysisRow['status']

export function findRunningAttemptId(entryId: string): string | null {
  const attempt = findAnalysis(entryId)
  return attempt?.status === 'running' ? attempt.id : null
}

/**
 * Marks the analysis of an entry as running. If this device has already found the entry's moments, its earlier attempt
 * continues. Otherwise a new attempt with a new id begins, even if another device has started one, because that device
 * may have been closed. If that device finishes its attempt later, the ids tell the two attempts apart.
 */
export function markAnalysisRunning(entryId: string): void {
  const started = getDatabase().transaction(() => {
    const entryDate = getDateOfFinishedEntry(entryId)
    const analysis = findAnalysis(entryId)
    const mustBeAnalysed = entryDate && analysis?.status !== 'done'
    if (!mustBeAnalysed) return null

    const now = nextWriteTime()
    if (analysis && canContinueAttempt(entryId)) {
      updateRow('entry_analysis', analysis.id, { status: 'running', error: null }, now)
      return { staleMonths: [] }
    }
    return { staleMonths: startNewAttempt({ entryId, entryDate }, now) }
  })()
  if (started) notifyLocalWrite('analysis status', started.staleMonths)
}

/**
 * Returns whether an earlier attempt can continue: this device has already found the entry's moments, and some of them
 * still have to be linked to threads.
 */
function canContinueAttempt(entryId: string): boolean {
  const findWaitingMoment = getDatabase().prepare(`
    select 1 from moments
    where entry_id = ? and deleted_at is null and (discovery_status <> 'done' or linking_status <> 'done')`)
  return findWaitingMoment.get(entryId) !== undefined && !wasReservedForOtherDevice(entryId)
}

/**
 * Starts a new attempt to analyse an entry, after deleting the results of an earlier one. Returns the months whose
 * chapters are outdated because of this deletion.
 */
function startNewAttempt(entry: AnalysisEntry, now: string): SynthesisPeriod[] {
  const { entryId } = entry
  const staleMonths = findAnalysis(entryId) ? deleteAnalysisResults([entry], now).staleMonths : []
  clearReservations([entryId])
  insertRow('entry_analysis', { entry_id: entryId, status: 'running', error: null }, now)
  return staleMonths
}

/** Sets the running analyses of these entries back to idle, so that they are started again later. */
export function markAnalysesIdle(entryIds: string[]): void {
  const { changes } = getDatabase()
    .prepare(`
      update entry_analysis set status = 'idle', error = null, updated_at = ?, sync_status = 'dirty'
      where status = 'running' and deleted_at is null and entry_id in (
        select id from entries where id in (select value from json_each(?)) and is_finished and deleted_at is null)`)
    .run(nextWriteTime(), JSON.stringify(entryIds))
  if (changes > 0) notifyLocalWrite('analysis status')
}

/**
 * Stores the stage at which the analysis failed, but no other details of the error: this text is synced unencrypted.
 */
export function markAnalysisFailed(entryId: string, stage: string): void {
  changeAnalysisStatus(entryId, { from: 'running', to: 'failed', error: stage })
}

/** Allows a failed analysis to start again. Called when the user asks for it. */
export function resetFailedAnalysis(entryId: string): void {
  changeAnalysisStatus(entryId, { from: 'failed', to: 'idle', error: null })
}

/** Marks the analysis of an entry as done. Call this inside the transaction that stores the last of its results. */
export function completeAnalysis(entryId: string, now: string): void {
  const done = { status: 'done', error: null, version: CURRENT_ENTRY_ANALYSIS_VERSION } as const
  const analysis = findAnalysis(entryId)
  if (analysis) updateRow('entry_analysis', analysis.id, done, now)
  else insertRow('entry_analysis', { entry_id: entryId, ...done }, now)
  getDatabase().prepare('delete from analysis_checkpoints where entry_id = ?').run(entryId)
}

function changeAnalysisStatus(entryId: string, change: { from: Status; to: Status; error: string | null }) {
  const { from, to, error } = change
  const isChanged = getDatabase().transaction(() => {
    const analysis = findAnalysis(entryId)
    if (analysis?.status !== from || !getDateOfFinishedEntry(entryId)) return false
    updateRow('entry_analysis', analysis.id, { status: to, error }, nextWriteTime())
    return true
  })()
  if (isChanged) notifyLocalWrite('analysis status')
}

function getDateOfFinishedEntry(entryId: string): DayKey | undefined {
  return getDatabase()
    .prepare<[string], DayKey>('select entry_date from entries where id = ? and is_finished and deleted_at is null')
    .pluck()
    .get(entryId)
}

function findAnalysis(entryId: string): Pick<EntryAnalysisRow, 'id' | 'status'> | undefined {
  return getDatabase()
    .prepare<[string], Pick<EntryAnalysisRow, 'id' | 'status'>>(`
      select id, status from entry_analysis where entry_id = ? and deleted_at is null`)
    .get(entryId)
}
