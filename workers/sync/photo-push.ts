/**
 * Pushes photos. A photo's file is uploaded before its row, so that every device that pulls the row finds the file. The
 * file of a deleted photo is removed after its row has been pushed. If a file can't be uploaded, only its own row has
 * to wait.
 */

import type { LocalSyncRecord } from '#services/sync/worker-messages.ts'
import { inParallel } from './in-parallel.ts'
import { hasTimeForPhotos, PHOTOS_AT_ONCE, reportFailures, requireStorageKey, uploadPhoto } from './photo-files.ts'
import type { SyncSession } from './session.ts'
import type { TablePush } from './table-push.ts'

/** Returns null if all photos were sent, and otherwise the errors. The list is empty if only the time was over. */
export async function pushPhotos(push: TablePush, rows: LocalSyncRecord[]): Promise<unknown[] | null> {
  const { session } = push
  const remoteTimes = await push.fetchRemoteTimes(rows)
  const failures: unknown[] = []
  const succeeds = async (work: Promise<void>) => {
    try {
      await work
      return true
    } catch (error) {
      failures.push(error)
      return false
    }
  }
  let isComplete = true
  await inParallel(rows, PHOTOS_AT_ONCE, async (row) => {
    const isReady = row.deleted_at || (hasTimeForPhotos(session) && (await succeeds(uploadPhoto(session, row))))
    if (!isReady) {
      isComplete = false
      push.postpone(row)
      return
    }
    const isOnBackend = await push.pushRow(row, remoteTimes)
    if (isOnBackend && row.deleted_at) await succeeds(deletePhotoFile(session, row))
  })
  reportFailures('Attachment files were not synchronised', failures)
  return isComplete ? null : failures
}

async function deletePhotoFile(session: SyncSession, row: LocalSyncRecord): Promise<void> {
  const { error } = await session.files.remove([requireStorageKey(session, row)])
  if (!error || /not found/i.test(error.message)) return
  session.imagesToPushAgain.push(row.id)
  throw error
}
