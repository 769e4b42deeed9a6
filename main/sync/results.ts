/** What the end of a cycle means for those who wait for it. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { SyncResult, TablePullResult } from '#services/sync/worker-messages.ts'

/** Tables without which the analysis would begin on half of a journal. */
const ANALYSIS_SYNC_TABLES: readonly SyncedTable[] = [
  'entries',
  'entry_attachments',
  'entry_analysis',
  'threads',
  'moments',
  'moment_attachments',
  'thread_attachments',
  'quotes',
  'relations',
]

export function hasPulledForAnalysis(results: TablePullResult[] = []): boolean {
  return ANALYSIS_SYNC_TABLES.every((name) =>
    results.some(({ table, status }) => table === name && status === 'success'),
  )
}

export function canAnalyzeAfterSync({ outcome, pullResults }: SyncResult): boolean {
  return outcome === 'success' || (outcome === 'partial' && hasPulledForAnalysis(pullResults))
}

/** All words have arrived everywhere. Photos may still travel, for hours after a first sign-in, and hold up nothing. */
export function isWhole({ success, outcome, pullResults = [], pushResults = [] }: SyncResult): boolean {
  const isEachDone = [...pullResults, ...pushResults].every(({ status }) => status === 'success')
  return success || (outcome === 'partial' && isEachDone && pushResults.some((table) => table.isWaitingForPhotos))
}

/** Those that can't be sent now must not make cycles follow one another for ever. */
export const hasMorePhotos = ({ arePhotosMissing = false, pushResults = [] }: SyncResult) =>
  arePhotosMissing || pushResults.some((table) => table.isWaitingForPhotos && table.pushed > 0)

export function describeGaps({ pullResults = [], pushResults = [] }: SyncResult) {
  const namesOf = (results: { table: string; status: string }[]) =>
    results.filter(({ status }) => status !== 'success').map(({ table }) => table)
  return { failedPullTables: namesOf(pullResults), failedPushTables: namesOf(pushResults) }
}
