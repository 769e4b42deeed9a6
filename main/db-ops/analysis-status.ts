/** How far the analysis of an entry is. Its row also names the attempt, so that a result of an earlier one is known. */

import type { EntryAnalysisRow } from '#db/records/journal.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'
import { CURRENT_ENTRY_ANALYSIS_VERSION } from './analysis-version.ts'
import { forgetAnalyses } from './entry-analysis.ts'
import { clearReservations, wasReservedForOtherDevice } from './other-device-reservations.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

type Status = EntryAnalysisRow['status']

/** The id of the attempt that is under way, if there is one. */
export function findRunningAttempt(entryId: string): string | null {
  const attempt = findAnalysis(entryId)
  return attempt?.status === 'running' ? attempt.id : null
}

/**
 * This device goes on with the moments that it has found. Everything else begins anew, also what another device broke off: a
 * laptop that was shut over a day may still end it tomorrow, and only by their ids are two attempts told apart.
 */
export function markAnalysisRunning(entryId: string): void {
  changeStatus(entryId, ['idle', 'running', 'failed'], 'running')
}

/** Whatever was under way among these entries waits again. */
export function markAnalysesIdle(entryIds: string[]): void {
  const { changes } = getDatabase()
    .prepare(`
      update entry_analysis set status = 'idle', error = null, updated_at = ?, sync_status = 'dirty'
      where status = 'running' and deleted_at is null and entry_id in (
        select id from entries where id in (select value from json_each(?)) and is_finished and deleted_at is null)`)
    .run(nextWriteTime(), JSON.stringify(entryIds))
  if (changes > 0) notifyLocalWrite('analysis status')
}

/** The stage may travel to other devices in the clear, so nothing else is told of the failure. */
export function markAnalysisFailed(entryId: string, stage: string): void {
  changeStatus(entryId, ['running'], 'failed', stage)
}

/** The user wants it tried again. */
export function forgetAnalysisFailure(entryId: string): void {
  changeStatus(entryId, ['failed'], 'idle')
}

/** Runs inside the transaction that writes the last of it. */
export function completeAnalysis(entryId: string, now: string): void {
  const done = { status: 'done', error: null, version: CURRENT_ENTRY_ANALYSIS_VERSION } as const
  const analysis = findAnalysis(entryId)
  if (analysis) updateRow('entry_analysis', analysis.id, done, now)
  else insertRow('entry_analysis', { entry_id: entryId, ...done }, now)
  getDatabase().prepare('delete from analysis_checkpoints where entry_id = ?').run(entryId)
}

/** Only of an entry that is still finished. A change from any other status than these does nothing. */
function changeStatus(entryId: string, from: Status[], status: Status, error: string | null = null) {
  const staleMonths = getDatabase().transaction(() => {
    const entryDate = getDatabase()
      .prepare<[string], DayKey>('select entry_date from entries where id = ? and is_finished and deleted_at is null')
      .pluck()
      .get(entryId)
    if (!entryDate) return null
    const analysis = findAnalysis(entryId)
    if (analysis && !from.includes(analysis.status)) return null
    if (!analysis && status !== 'running') return null
    const now = nextWriteTime()
    if (analysis && (status !== 'running' || canGoOn(entryId))) {
      updateRow('entry_analysis', analysis.id, { status, error }, now)
      return []
    }
    const months = analysis ? forgetAnalyses([{ entryId, entryDate }], now).staleMonths : []
    clearReservations([entryId])
    insertRow('entry_analysis', { entry_id: entryId, status, error }, now)
    return months
  })()
  if (staleMonths) notifyLocalWrite('analysis status', staleMonths)
}

function canGoOn(entryId: string): boolean {
  const waiting = getDatabase().prepare(`
    select 1 from moments
    where entry_id = ? and deleted_at is null and (discovery_status <> 'done' or linking_status <> 'done')`)
  return waiting.get(entryId) !== undefined && !wasReservedForOtherDevice(entryId)
}

function findAnalysis(entryId: string): Pick<EntryAnalysisRow, 'id' | 'status'> | undefined {
  return getDatabase()
    .prepare<[string], Pick<EntryAnalysisRow, 'id' | 'status'>>(`
      select id, status from entry_analysis where entry_id = ? and deleted_at is null`)
    .get(entryId)
}
