/** Decides from the result of a sync cycle what can follow it: analysis, chapters, or another cycle. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { SyncResult, TablePullResult } from '#services/sync/worker-messages.ts'

/**
 * The tables that the analysis needs. It starts only when all of them were pulled, so that it knows the whole journal.
 */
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

export function hasPulledAnalysisTables(results: TablePullResult[] = []): boolean {
  const pulledTables = results.filter(({ status }) => status === 'success').map(({ table }) => table)
  return ANALYSIS_SYNC_TABLES.every((table) => pulledTables.includes(table))
}

export function canAnalyzeAfterSync({ outcome, pullResults }: SyncResult): boolean {
  return outcome === 'success' || (outcome === 'partial' && hasPulledAnalysisTables(pullResults))
}

/**
 * Returns whether a cycle has pulled and pushed everything, except perhaps images. After the first sign-in, the images
 * can take hours. Other work doesn't wait for them.
 */
export function isCompleteExceptImages({ success, outcome, pullResults = [], pushResults = [] }: SyncResult): boolean {
  if (success) return true
  const haveAllTablesSucceeded = [...pullResults, ...pushResults].every(({ status }) => status === 'success')
  const areImagesWaiting = pushResults.some((table) => table.isWaitingForImages)
  return outcome === 'partial' && haveAllTablesSucceeded && areImagesWaiting
}

/**
 * Returns whether another cycle should follow at once, because there are more images to download or upload. Waiting
 * uploads only count if this cycle has uploaded an image. Otherwise, failing cycles would follow each other without
 * end.
 */
export function shouldSyncMoreImages({ areImagesMissing = false, pushResults = [] }: SyncResult): boolean {
  const hasMoreUploads = pushResults.some((table) => table.isWaitingForImages && table.pushed > 0)
  return areImagesMissing || hasMoreUploads
}

export function getFailedTables({ pullResults = [], pushResults = [] }: SyncResult) {
  return { failedPullTables: getFailedNames(pullResults), failedPushTables: getFailedNames(pushResults) }
}

const getFailedNames = (results: { table: SyncedTable; status: string }[]) =>
  results.filter(({ status }) => status !== 'success').map(({ table }) => table)
