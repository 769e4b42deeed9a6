/**
 * A photo's file is on the backend before its row, so whoever pulls the row finds the file. A deleted one goes after its
 * row. Whatever keeps a file from being sent holds up nothing but its own row.
 */

import type { LocalSyncRecord } from '#services/sync/worker-messages.ts'
import { inParallel } from './in-parallel.ts'
import { assertStorageKey, isTimeForPhotos, PHOTOS_AT_ONCE, reportFailures, sendPhoto } from './photo-files.ts'
import type { SyncSession } from './session.ts'
import type { TablePush } from './table-push.ts'

/** Answers null when all of them were sent, and otherwise what went wrong, which is nothing if only the time was over. */
export async function sendPhotos(push: TablePush, rows: LocalSyncRecord[]): Promise<unknown[] | null> {
  const { session } = push
  const there = await push.lookUp(rows)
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
    const isReady = row.deleted_at || (isTimeForPhotos(session) && (await succeeds(sendPhoto(session, row))))
    if (!isReady) {
      isComplete = false
      push.leave(row)
      return
    }
    const isThere = await push.sendOne(row, there)
    if (isThere && row.deleted_at) await succeeds(removeFile(session, row))
  })
  reportFailures('Attachment files were not synchronised', failures)
  return isComplete ? null : failures
}

async function removeFile(session: SyncSession, row: LocalSyncRecord): Promise<void> {
  const { error } = await session.files.remove([assertStorageKey(session, row)])
  if (!error || /not found/i.test(error.message)) return
  session.imagesToRepeat.push(row.id)
  throw error
}
