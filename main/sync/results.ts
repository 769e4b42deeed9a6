/** Decides from the result of a sync cycle what can follow it: analysis, chapters, or another cycle. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { SyncResult, TablePullResult } from '#services/sync/worker-messages.ts'

/** The analysis starts only when all of these tables have been pulled. Otherwise it would work on half of a journal. */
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

/**
 * Whether a cycle has pulled and pushed everything, except perhaps photos. After a first sign-in these take hours, and
 * no other work waits for them.
 */
export function isCompleteExceptPhotos({ success, outcome, pullResults = [], pushResults = [] }: SyncResult): boolean {
  const haveAllSucceeded = [...pullResults, ...pushResults].every(({ status }) => status === 'success')
  return success || (outcome === 'partial' && haveAllSucceeded && pushResults.some((table) => table.isWaitingForPhotos))
}

/**
 * Whether another cycle should follow at once because photos are left. If none could be sent in this one, it shouldn't,
 * or cycles would follow one another for ever.
 */
export const shouldSyncMorePhotos = ({ arePhotosMissing = false, pushResults = [] }: SyncResult) =>
  arePhotosMissing || pushResults.some((table) => table.isWaitingForPhotos && table.pushed > 0)

export function getFailedTables({ pullResults = [], pushResults = [] }: SyncResult) {
  const namesOf = (results: { table: string; status: string }[]) =>
    results.filter(({ status }) => status !== 'success').map(({ table }) => table)
  return { failedPullTables: namesOf(pullResults), failedPushTables: namesOf(pushResults) }
}
