/** One cycle: first everything that others wrote comes here, then everything that was written here goes to them. */

import { assertRemoteCryptoV2 } from '#services/backend/client.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import { failedSyncResult, type SyncNews, type SyncResult } from '#services/sync/worker-messages.ts'
import { fetchGcMetadata, pullAfterAbsence, removeOldDeletions, wasAwayTooLong } from './forgotten-deletions.ts'
import { exchangePhotos, pruneOrphanedPhotos } from './photo-files.ts'
import { pullAllTables, resultsOf } from './pull.ts'
import { pushAllTables } from './push.ts'
import type { SyncSession } from './session.ts'
import { upgradeRemoteCiphertext } from './upgrade.ts'

const log = createLogger('SyncWorker')

/** Never throws. */
export async function runSyncCycle(session: SyncSession, tell: (news: SyncNews) => void): Promise<SyncResult> {
  try {
    return session.mode === 'restore' ? await restore(session) : await synchronise(session, tell)
  } catch (error) {
    const { message } = getSyncIssue(error)
    log.error('Sync cycle failed', { mode: session.mode, ms: timeOf(session), error: message })
    return failedSyncResult(message)
  }
}

const timeOf = ({ startedAt }: SyncSession) => Math.round(performance.now() - startedAt)

async function synchronise(session: SyncSession, tell: (news: SyncNews) => void): Promise<SyncResult> {
  const { client, journal, mode } = session
  await assertRemoteCryptoV2(client)
  const gc = await fetchGcMetadata(session)
  await journal.resetSyncingToDirty() // left behind by a cycle that was interrupted

  const pulled =
    gc && (await wasAwayTooLong(session, gc))
      ? await pullAfterAbsence(session, gc)
      : await pullAllTables(session, { cursorWatermark: gc?.cursorWatermark ?? null })
  const pullResults = resultsOf(pulled)
  const pushResults = await pushAllTables(session, pulled, () => tell({ type: 'rows-done', pulled: pullResults }))

  const unfinished = [...pullResults, ...pushResults].filter(({ status }) => status !== 'success')
  const arePhotosWaiting = mode === 'normal' && pushResults.some(({ isWaitingForPhotos }) => isWaitingForPhotos)
  const outcome = unfinished.length > 0 || arePhotosWaiting ? 'partial' : 'success'
  if (outcome === 'success' && gc) await removeOldDeletions(session, gc)
  let arePhotosMissing = false
  if (mode === 'normal') {
    await attempt('Background attachment download pass failed', async () => {
      arePhotosMissing = !(await exchangePhotos(session, pulled.get('entry_attachments')?.ids ?? new Set()))
    })
    if (outcome === 'success') await attempt('Attachment prune pass failed', () => pruneOrphanedPhotos(session))
  }
  if (outcome === 'partial') {
    log.warn(`Completed partially in ${timeOf(session)}ms`, {
      unfinishedTables: [...new Set(unfinished.map(({ table }) => table))],
      pushErrors: pushResults.reduce((sum, { errors }) => sum + errors, 0),
      arePhotosWaiting,
    })
    return { success: false, outcome, pullResults, pushResults, arePhotosMissing }
  }
  if (mode === 'upgrade') await upgradeRemoteCiphertext(session, (processed) => tell({ type: 'progress', processed }))
  log.debug(`Completed in ${timeOf(session)}ms`)
  const verified = mode === 'upgrade' && { upgradeVerified: true as const }
  return { success: true, outcome, pullResults, pushResults, arePhotosMissing, ...verified }
}

/** Fills an empty journal. The first normal cycle goes on from there, and brings the photos. */
async function restore(session: SyncSession): Promise<SyncResult> {
  await preflightPullSchema(session.client, session.userId)
  // Without it, the first normal cycle would take this device for one that was away too long, and read everything again.
  const gc = await fetchGcMetadata(session)
  const pullResults = resultsOf(await pullAllTables(session, { cursorWatermark: gc?.cursorWatermark ?? null }))
  const failedTables = pullResults.filter(({ status }) => status !== 'success').map(({ table }) => table)
  if (failedTables.length > 0) {
    log.warn('Full restoration pull was incomplete', { failedTables })
    return { success: false, outcome: 'partial', pullResults, pushResults: [] }
  }
  log.info(`Full restoration completed in ${timeOf(session)}ms`)
  return { success: true, outcome: 'success', pullResults, pushResults: [] }
}

async function attempt(failure: string, pass: () => Promise<void>): Promise<void> {
  try {
    await pass()
  } catch (error) {
    log.warn(failure, { error: getSyncIssue(error).message })
  }
}
