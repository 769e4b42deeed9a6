/** Uploads and downloads encrypted photo files, and deletes those that this device doesn't need any more. */

import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { decryptAttachmentBytes, MAX_ATTACHMENT_ENVELOPE_BYTES } from '#services/attachments/envelope.ts'
import {
  attachmentPath,
  readAttachmentEnvelope,
  writeAttachmentEnvelopeAtomically,
} from '#services/attachments/envelope-files.ts'
import { parseAttachmentMetadata } from '#services/attachments/metadata.ts'
import { getSyncIssue } from '#services/backend/errors.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { AttachmentFileRecord } from '#services/sync/worker-messages.ts'
import { markForPush, RESOLVE_BATCH_SIZE } from './forgotten-deletions.ts'
import { inParallel } from './in-parallel.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('AttachmentBlobSync')

export const PHOTOS_AT_ONCE = 4
/** Time for photos in one cycle. Then it ends, so that the next one can push what the user has written meanwhile. */
const PHOTO_TIME_MS = 60_000
const DAY_MS = 24 * 3600_000

/**
 * Whether this cycle can still transfer photos. Its time for that begins with the first call. An update of the journal
 * transfers none, since the user is waiting for it.
 */
export function hasTimeForPhotos(session: SyncSession): boolean {
  session.photosStartedAt ??= performance.now()
  return session.mode === 'normal' && performance.now() - session.photosStartedAt < PHOTO_TIME_MS
}

type PhotoRow = Pick<AttachmentFileRecord, 'id'> & { storage_key?: unknown; metadata?: unknown }

/** Returns the photo's path in the backend's file storage. Throws if its row names another one. */
export function requireStorageKey({ userId }: SyncSession, { id, storage_key }: PhotoRow): string {
  const key = `${userId}/${id}.ovat`
  if (storage_key !== key) throw new Error('Attachment storage key is invalid')
  return key
}

/** Throws unless the encrypted file holds the photo that the row describes. */
function assertPhotoMatchesRow({ dek }: SyncSession, { metadata }: PhotoRow, envelope: Buffer): void {
  if (envelope.length > MAX_ATTACHMENT_ENVELOPE_BYTES) throw new Error('Encrypted attachment is too large')
  const described = parseAttachmentMetadata(String(metadata))
  if (!described) throw new Error('Attachment metadata is invalid')
  const photo = decryptAttachmentBytes(envelope, dek)
  const { length } = photo
  wipe(photo)
  if (length !== described.bytes) throw new Error('Attachment size does not match authenticated metadata')
}

/**
 * Downloads the photos that are missing or damaged on this device. Returns whether there was time for all of them.
 *
 * Also uploads the photos whose rows have just been pulled, if the backend lacks their files: another device may have
 * restored a deleted photo without having its file any more.
 */
export async function exchangePhotos(session: SyncSession, pulledIds: Set<string>): Promise<boolean> {
  const records = await session.journal.getAllActiveAttachmentFileRecords()
  const existingFiles = new Set(await listFiles(session.attachmentsDir))
  // A damaged file stays until the download replaces it.
  for (const id of await session.journal.takeDamagedImageIds()) existingFiles.delete(photoFileName(id))
  const isPresent = ({ id }: AttachmentFileRecord) => existingFiles.has(photoFileName(id))
  let isComplete = true
  const failures: unknown[] = []
  const wanted = records.filter((record) => !isPresent(record) || pulledIds.has(record.id))
  await inParallel(wanted, PHOTOS_AT_ONCE, async (record) => {
    const transfer = isPresent(record) ? uploadPhoto : downloadPhoto
    if (hasTimeForPhotos(session)) {
      await transfer(session, record).catch((error) => {
        failures.push(error)
        if (transfer === uploadPhoto) session.imagesToPushAgain.push(record.id)
      })
    } else if (transfer === downloadPhoto) isComplete = false
  })
  reportFailures('Attachment files were not synchronised; core sync remains usable', failures)
  const ids = session.imagesToPushAgain
  while (ids.length > 0) await markForPush(session, 'entry_attachments', ids.splice(0, RESOLVE_BATCH_SIZE))
  return isComplete
}

/** Logs one line for all failures, since thousands of photos can fail without a connection. */
export function reportFailures(what: string, failures: unknown[]): void {
  if (failures.length > 0) log.warn(what, { count: failures.length, firstError: getSyncIssue(failures[0]).message })
}

/** Uploads a photo's file, unless the backend already has it. */
export async function uploadPhoto(session: SyncSession, row: PhotoRow): Promise<void> {
  const key = requireStorageKey(session, row)
  if ((await session.files.exists(key)).data) return
  const envelope = await readAttachmentEnvelope(attachmentPath(session.attachmentsDir, row.id))
  if (!envelope) return // the file is gone, so only the image's row can be pushed
  assertPhotoMatchesRow(session, row, envelope)
  const { error } = await session.files.upload(key, envelope, { contentType: 'application/octet-stream' })
  if (error && !/already exists|duplicate/i.test(error.message)) throw error
}

async function downloadPhoto(session: SyncSession, record: AttachmentFileRecord): Promise<void> {
  const path = attachmentPath(session.attachmentsDir, record.id)
  const { data, error } = await session.files.download(requireStorageKey(session, record))
  if (error) throw error
  const envelope = Buffer.from(await data.arrayBuffer())
  assertPhotoMatchesRow(session, record, envelope)
  await writeAttachmentEnvelopeAtomically(path, envelope)
}

const ID_LENGTH = 36
const PHOTO_FILE = /^[0-9a-f-]{36}\.ovat$/i
const photoFileName = (id: string) => `${id}.ovat`

/**
 * Deletes the files of photos that no day needs any more. Files from the last day are kept, since they may belong to an
 * image that is just being added. The files of images that were deleted within the last day are kept for undo.
 */
export async function pruneOrphanedPhotos({ attachmentsDir, journal }: SyncSession): Promise<void> {
  const names = (await listFiles(attachmentsDir)).filter((name) => PHOTO_FILE.test(name) || name.endsWith('.partial'))
  const kept = new Set((await journal.getKeptAttachmentIds()).map(photoFileName))
  const old: string[] = []
  for (const name of names) {
    if (kept.has(name)) continue
    const { mtimeMs } = await stat(join(attachmentsDir, name))
    if (Date.now() - mtimeMs > DAY_MS) old.push(name)
  }
  if (old.length === 0) return
  const shown = (await journal.getShownAttachmentIds(old.map((name) => name.slice(0, ID_LENGTH)))).map(photoFileName)
  for (const name of old) if (!shown.includes(name)) await rm(join(attachmentsDir, name), { force: true })
}

async function listFiles(folder: string): Promise<string[]> {
  try {
    return await readdir(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}
