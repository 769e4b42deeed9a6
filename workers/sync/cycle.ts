/** Runs one sync cycle: pulls what other devices have written, then pushes what was written on this device. */

import { assertRemoteCryptoV2 } from '#services/backend/client.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import { failedSyncResult, type SyncReport, type SyncResult } from '#services/sync/worker-messages.ts'
import {
  fetchGcMetadata,
  hasMissedDeletions,
  pullAfterMissedDeletions,
  removeOldDeletions,
} from './forgotten-deletions.ts'
import { exchangePhotos, pruneOrphanedPhotos } from './photo-files.ts'
import { getPullResults, pullAllTables } from './pull.ts'
import { pushAllTables } from './push.ts'
import type { SyncSession } from './session.ts'
import { upgradeRemoteCiphertext } from './upgrade.ts'

const log = createLogger('SyncWorker')

/** Never throws: an error becomes a failed result. */
export async function runSyncCycle(session: SyncSession, onReport: (report: SyncReport) => void): Promise<SyncResult> {
  try {
    return session.mode === 'restore' ? await restore(session) : await synchronise(session, onReport)
  } catch (error) {
    const { message } = getSyncIssue(error)
    log.error('Sync cycle failed', { mode: session.mode, ms: elapsedMs(session), error: message })
    return failedSyncResult(message)
  }
}

const elapsedMs = ({ startedAt }: SyncSession) => Math.round(performance.now() - startedAt)

async function synchronise(session: SyncSession, onReport: (report: SyncReport) => void): Promise<SyncResult> {
  const { client, journal, mode } = session
  await assertRemoteCryptoV2(client)
  const gc = await fetchGcMetadata(session)
  await journal.resetSyncingToDirty() // an interrupted cycle leaves rows as "syncing"

  const pulled =
    gc && (await hasMissedDeletions(session, gc))
      ? await pullAfterMissedDeletions(session, gc)
      : await pullAllTables(session, { cursorWatermark: gc?.cursorWatermark ?? null })
  const pullResults = getPullResults(pulled)
  const pushResults = await pushAllTables(session, pulled, () => onReport({ type: 'rows-done', pulled: pullResults }))

  const unfinished = [...pullResults, ...pushResults].filter(({ status }) => status !== 'success')
  const arePhotosWaiting = mode === 'normal' && pushResults.some(({ isWaitingForPhotos }) => isWaitingForPhotos)
  const outcome = unfinished.length > 0 || arePhotosWaiting ? 'partial' : 'success'
  if (outcome === 'success' && gc) await removeOldDeletions(session, gc)
  let arePhotosMissing = false
  if (mode === 'normal') {
    await runOptionalStep('Background attachment download pass failed', async () => {
      arePhotosMissing = !(await exchangePhotos(session, pulled.get('entry_attachments')?.ids ?? new Set()))
    })
    if (outcome === 'success') await runOptionalStep('Attachment prune pass failed', () => pruneOrphanedPhotos(session))
  }
  if (outcome === 'partial') {
    log.warn(`Completed partially in ${elapsedMs(session)}ms`, {
      unfinishedTables: [...new Set(unfinished.map(({ table }) => table))],
      pushErrors: pushResults.reduce((sum, { errors }) => sum + errors, 0),
      arePhotosWaiting,
    })
    return { success: false, outcome, pullResults, pushResults, arePhotosMissing }
  }
  if (mode === 'upgrade')
    await upgradeRemoteCiphertext(session, (processed) => onReport({ type: 'progress', processed }))
  log.debug(`Completed in ${elapsedMs(session)}ms`)
  const verified = mode === 'upgrade' && { upgradeVerified: true as const }
  return { success: true, outcome, pullResults, pushResults, arePhotosMissing, ...verified }
}

/** Pulls everything into an empty journal. The first normal cycle continues from there, and downloads the photos. */
async function restore(session: SyncSession): Promise<SyncResult> {
  await preflightPullSchema(session.client, session.userId)
  // Without the watermark, tables that haven't changed for months would get old cursors. The first normal cycle would
  // then conclude that this device was offline for too long, and pull everything again.
  const gc = await fetchGcMetadata(session)
  const pullResults = getPullResults(await pullAllTables(session, { cursorWatermark: gc?.cursorWatermark ?? null }))
  const failedTables = pullResults.filter(({ status }) => status !== 'success').map(({ table }) => table)
  if (failedTables.length > 0) {
    log.warn('Full restoration pull was incomplete', { failedTables })
    return { success: false, outcome: 'partial', pullResults, pushResults: [] }
  }
  log.info(`Full restoration completed in ${elapsedMs(session)}ms`)
  return { success: true, outcome: 'success', pullResults, pushResults: [] }
}

/** Runs a step whose failure doesn't make the cycle fail, but is only logged. */
async function runOptionalStep(failure: string, pass: () => Promise<void>): Promise<void> {
  try {
    await pass()
  } catch (error) {
    log.warn(failure, { error: getSyncIssue(error).message })
  }
}
