/**
 * Pushes images. The file of an image is uploaded before its row, so that every device that pulls the row finds the
 * file. The file of a deleted image is removed after its row was pushed. If one file can't be uploaded, only the row of
 * this image has to wait.
 */

import type { LocalSyncRecord } from '#services/sync/worker-messages.ts'
import { forEachInParallel } from './for-each-in-parallel.ts'
import { hasTimeForImages, IMAGES_AT_ONCE, logFailures, requireStorageKey, uploadImage } from './image-files.ts'
import type { SyncSession } from './session.ts'
import type { TablePush } from './table-push.ts'

interface PushedImages {
  /** Whether some images were left to the next cycle, because their upload has failed or there was no time for it. */
  areImagesWaiting: boolean
  /** The errors of failed uploads and deletions. */
  failures: unknown[]
}

export async function pushImages(push: TablePush, rows: LocalSyncRecord[]): Promise<PushedImages> {
  const { session } = push
  const remoteTimes = await push.fetchRemoteTimes(rows)
  const failures: unknown[] = []
  let areImagesWaiting = false

  async function tryUpload(row: LocalSyncRecord): Promise<boolean> {
    if (!hasTimeForImages(session)) return false
    try {
      await uploadImage(session, row)
      return true
    } catch (error) {
      failures.push(error)
      return false
    }
  }

  await forEachInParallel(rows, IMAGES_AT_ONCE, async (row) => {
    const canPushRow = row.deleted_at || (await tryUpload(row))
    if (!canPushRow) {
      areImagesWaiting = true
      push.postpone(row)
      return
    }
    const isOnBackend = await push.pushRow(row, remoteTimes)
    if (isOnBackend && row.deleted_at) {
      await deleteRemoteFile(session, row).catch((error) => failures.push(error))
    }
  })
  logFailures('Attachment files were not synchronised', failures)
  return { areImagesWaiting, failures }
}

async function deleteRemoteFile(session: SyncSession, row: LocalSyncRecord): Promise<void> {
  const { error } = await session.files.remove([requireStorageKey(session, row)])
  if (!error || /not found/i.test(error.message)) return
  session.imageRowsToPushAgain.push(row.id) // so that the next cycle tries again to delete the file
  throw error
}
