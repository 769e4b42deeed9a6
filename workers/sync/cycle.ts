/** Runs one sync cycle: pulls what other devices have written, then pushes what was written on this device. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { assertRemoteCryptoV2 } from '#services/backend/client.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import {
  failedSyncResult,
  type SyncReport,
  type SyncResult,
  type TablePullResult,
  type TablePushResult,
} from '#services/sync/worker-messages.ts'
import { exchangeImages, pruneOrphanedImages } from './image-files.ts'
import {
  fetchGcMetadata,
  hasMissedDeletions,
  pullAfterMissedDeletions,
  type RemoteGcMetadata,
  removeOldTombstones,
} from './missed-deletions.ts'
import { getPullResults, type PulledTable, pullAllTables } from './pull.ts'
import { pushAllTables } from './push.ts'
import type { SyncSession } from './session.ts'
import { upgradeRemoteCiphertext } from './upgrade.ts'

const log = createLogger('SyncWorker')

/** Never throws. Returns a failed result instead. */
export async function runSyncCycle(session: SyncSession, onReport: (report: SyncReport) => void): Promise<SyncResult> {
  try {
    return session.mode === 'restore' ? await restoreJournal(session) : await pullAndPush(session, onReport)
  } catch (error) {
    const { message } = getSyncIssue(error)
    log.error('Sync cycle failed', { mode: session.mode, ms: getElapsedMs(session), error: message })
    return failedSyncResult(message)
  }
}

const getElapsedMs = ({ startedAt }: SyncSession) => Math.round(performance.now() - startedAt)

async function pullAndPush(session: SyncSession, onReport: (report: SyncReport) => void): Promise<SyncResult> {
  await assertRemoteCryptoV2(session.client)
  const gc = await fetchGcMetadata(session)
  await session.journal.resetSyncingToDirty() // an interrupted cycle leaves rows as "syncing"

  const pulledTables = await pullChanges(session, gc)
  const pullResults = getPullResults(pulledTables)
  const reportRowsDone = () => onReport({ type: 'rows-done', pulled: pullResults })
  const pushResults = await pushAllTables(session, pulledTables, reportRowsDone)
  const outcome = getCompletedSyncOutcome(pullResults, pushResults)
  if (outcome === 'success' && gc) await removeOldTombstones(session, gc)

  const areImagesMissing = await syncImageFiles(session, pulledTables, outcome)
  const result = { outcome, pullResults, pushResults, areImagesMissing }
  if (outcome === 'partial') {
    logPartialCycle(session, pullResults, pushResults)
    return { success: false, ...result }
  }
  const isUpgrade = session.mode === 'upgrade'
  if (isUpgrade) {
    await upgradeRemoteCiphertext(session, (processed) => onReport({ type: 'progress', processed }))
  }
  log.debug(`Completed in ${getElapsedMs(session)}ms`)
  return { success: true, ...result, ...(isUpgrade && { upgradeVerified: true }) }
}

async function pullChanges(session: SyncSession, gc: RemoteGcMetadata | null) {
  if (gc && (await hasMissedDeletions(session, gc))) return pullAfterMissedDeletions(session, gc)
  return pullAllTables(session, { cursorWatermark: gc?.cursorWatermark ?? null })
}

function getCompletedSyncOutcome(
  pullResults: TablePullResult[],
  pushResults: TablePushResult[],
): 'success' | 'partial' {
  const haveAllSucceeded = [...pullResults, ...pushResults].every(({ status }) => status === 'success')
  const areImagesWaiting = pushResults.some(({ isWaitingForImages }) => isWaitingForImages)
  return haveAllSucceeded && !areImagesWaiting ? 'success' : 'partial'
}

function logPartialCycle(session: SyncSession, pullResults: TablePullResult[], pushResults: TablePushResult[]) {
  const unfinished = [...pullResults, ...pushResults].filter(({ status }) => status !== 'success')
  log.warn(`Completed partially in ${getElapsedMs(session)}ms`, {
    unfinishedTables: [...new Set(unfinished.map(({ table }) => table))],
    pushErrors: pushResults.reduce((sum, { errors }) => sum + errors, 0),
    arePhotosWaiting: pushResults.some(({ isWaitingForImages }) => isWaitingForImages),
  })
}

/**
 * Downloads missing image files, and deletes files that aren't needed any more. Returns whether images are still
 * missing, because the cycle's time limit for images was reached. Does nothing during an upgrade or a restore.
 */
async function syncImageFiles(
  session: SyncSession,
  pulledTables: Map<SyncedTable, PulledTable>,
  outcome: 'success' | 'partial',
): Promise<boolean> {
  if (session.mode !== 'normal') return false
  const pulledIds = pulledTables.get('entry_attachments')?.ids ?? new Set()
  const areImagesMissing = await tryOptionalStep('Background attachment download pass failed', () =>
    exchangeImages(session, pulledIds),
  )
  if (outcome === 'success') await tryOptionalStep('Attachment prune pass failed', () => pruneOrphanedImages(session))
  return areImagesMissing ?? false
}

/**
 * Runs a step that isn't necessary for the success of the cycle. If the step fails, the error is logged, and the
 * function returns undefined.
 */
async function tryOptionalStep<Result>(
  failureMessage: string,
  step: () => Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await step()
  } catch (error) {
    log.warn(failureMessage, { error: getSyncIssue(error).message })
    return undefined
  }
}

/** Pulls everything into an empty journal. The first normal cycle continues from there, and downloads the images. */
async function restoreJournal(session: SyncSession): Promise<SyncResult> {
  await preflightPullSchema(session.client, session.userId)
  // Fetch the watermark, a recent time on the backend's clock. Without it, tables that haven't changed for months would
  // get old cursors. The first normal cycle would then conclude that this device was offline for too long, and pull
  // everything again.
  const gc = await fetchGcMetadata(session)
  const pullResults = getPullResults(await pullAllTables(session, { cursorWatermark: gc?.cursorWatermark ?? null }))
  const failedTables = pullResults.filter(({ status }) => status !== 'success').map(({ table }) => table)
  if (failedTables.length > 0) {
    log.warn('Full restoration pull was incomplete', { failedTables })
    return { success: false, outcome: 'partial', pullResults, pushResults: [] }
  }
  log.info(`Full restoration completed in ${getElapsedMs(session)}ms`)
  return { success: true, outcome: 'success', pullResults, pushResults: [] }
}
