/** Uploads and downloads encrypted image files, and deletes those that this device doesn't need any more. */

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
import { forEachInParallel } from './for-each-in-parallel.ts'
import { markForPush } from './missed-deletions.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('AttachmentBlobSync')

export const IMAGES_AT_ONCE = 4
/**
 * How long one cycle transfers images. Then the cycle ends, so that the next one can push what the user has written
 * since.
 */
const IMAGE_TIME_MS = 60_000
const DAY_MS = 24 * 3600_000

/**
 * Returns whether this cycle still has time to transfer images. Only normal cycles transfer images, because the user
 * has to wait until an upgrade or a restore has ended.
 */
export function hasTimeForImages(session: SyncSession): boolean {
  return session.mode === 'normal' && performance.now() < getImageDeadline(session)
}

/** Returns the time at which this cycle has to stop transferring images. The time limit starts with the first call. */
function getImageDeadline(session: SyncSession): number {
  session.imageDeadline ??= performance.now() + IMAGE_TIME_MS
  return session.imageDeadline
}

type ImageRow = Pick<AttachmentFileRecord, 'id'> & { storage_key?: unknown; metadata?: unknown }

/** Returns the path of an image in the backend's file storage. Throws if the image's row contains another path. */
export function requireStorageKey({ userId }: SyncSession, { id, storage_key }: ImageRow): string {
  const key = `${userId}/${id}.ovat`
  if (storage_key !== key) throw new Error('Attachment storage key is invalid')
  return key
}

/** Throws if the encrypted file doesn't contain the image that the row describes. */
function assertFileMatchesRow({ dek }: SyncSession, { metadata }: ImageRow, envelope: Buffer): void {
  if (envelope.length > MAX_ATTACHMENT_ENVELOPE_BYTES) throw new Error('Encrypted attachment is too large')
  const expected = parseAttachmentMetadata(String(metadata))
  if (!expected) throw new Error('Attachment metadata is invalid')
  const image = decryptAttachmentBytes(envelope, dek)
  const { length } = image
  wipe(image)
  if (length !== expected.bytes) throw new Error('Attachment size does not match authenticated metadata')
}

/**
 * Downloads the images that are missing or damaged on this device. Returns whether some are still missing, because
 * there was no time for them.
 *
 * Also uploads the files of images whose rows have just been pulled, if the backend doesn't have them: another device
 * may have restored a deleted image, but no longer have its file.
 */
export async function exchangeImages(session: SyncSession, pulledIds: Set<string>): Promise<boolean> {
  const records = await session.journal.getAllActiveAttachmentFileRecords()
  const intactFiles = await listIntactFiles(session)
  const isMissing = ({ id }: AttachmentFileRecord) => !intactFiles.has(getFileName(id))
  const recordsToTransfer = records.filter((record) => isMissing(record) || pulledIds.has(record.id))
  let areImagesMissing = false
  const failures: unknown[] = []
  await forEachInParallel(recordsToTransfer, IMAGES_AT_ONCE, async (record) => {
    if (!hasTimeForImages(session)) {
      areImagesMissing ||= isMissing(record)
    } else if (isMissing(record)) {
      await downloadImage(session, record).catch((error) => failures.push(error))
    } else {
      await uploadImage(session, record).catch((error) => {
        failures.push(error)
        session.imageRowsToPushAgain.push(record.id)
      })
    }
  })
  logFailures('Attachment files were not synchronised; core sync remains usable', failures)
  await markForPush(session, 'entry_attachments', session.imageRowsToPushAgain.splice(0))
  return areImagesMissing
}

/**
 * Returns the names of the image files on this device, without the damaged ones. The damaged files are downloaded
 * again, and stay on the disk until the download replaces them.
 */
async function listIntactFiles({ attachmentsDir, journal }: SyncSession): Promise<Set<string>> {
  const files = new Set(await listFiles(attachmentsDir))
  for (const id of await journal.takeDamagedImageIds()) files.delete(getFileName(id))
  return files
}

/** Logs one line for all failures, because thousands of images can fail without a connection. */
export function logFailures(message: string, failures: unknown[]): void {
  if (failures.length === 0) return
  log.warn(message, { count: failures.length, firstError: getSyncIssue(failures[0]).message })
}

/** Uploads the file of an image, unless the backend already has it. */
export async function uploadImage(session: SyncSession, row: ImageRow): Promise<void> {
  const key = requireStorageKey(session, row)
  if ((await session.files.exists(key)).data) return
  const envelope = await readAttachmentEnvelope(attachmentPath(session.attachmentsDir, row.id))
  if (!envelope) return // this device has no file either, so only the row is pushed
  assertFileMatchesRow(session, row, envelope)
  const { error } = await session.files.upload(key, envelope, { contentType: 'application/octet-stream' })
  const hasOtherDeviceUploadedIt = error && /already exists|duplicate/i.test(error.message)
  if (error && !hasOtherDeviceUploadedIt) throw error
}

async function downloadImage(session: SyncSession, record: AttachmentFileRecord): Promise<void> {
  const { data, error } = await session.files.download(requireStorageKey(session, record))
  if (error) throw error
  const envelope = Buffer.from(await data.arrayBuffer())
  assertFileMatchesRow(session, record, envelope)
  await writeAttachmentEnvelopeAtomically(attachmentPath(session.attachmentsDir, record.id), envelope)
}

const ID_LENGTH = 36
const IMAGE_FILE = /^[0-9a-f-]{36}\.ovat$/i
const getFileName = (imageId: string) => `${imageId}.ovat`
/** A download or import that was interrupted leaves a partial file. */
const isImageFile = (name: string) => IMAGE_FILE.test(name) || name.endsWith('.partial')

/**
 * Deletes the files of images that no day needs any more. It keeps:
 * - files from the last day, because they may belong to an image that is just being added;
 * - images that were deleted within the last day, because the user may undo that.
 */
export async function pruneOrphanedImages({ attachmentsDir, journal }: SyncSession): Promise<void> {
  const files = (await listFiles(attachmentsDir)).filter(isImageFile)
  const keptFiles = new Set((await journal.getKeptAttachmentIds()).map(getFileName))
  const otherFiles = files.filter((name) => !keptFiles.has(name))
  const oldFiles = await findFilesOlderThanDay(attachmentsDir, otherFiles)
  if (oldFiles.length === 0) return

  const shownIds = await journal.getShownAttachmentIds(oldFiles.map((name) => name.slice(0, ID_LENGTH)))
  const filesShownInTexts = shownIds.map(getFileName)
  const orphanedFiles = oldFiles.filter((name) => !filesShownInTexts.includes(name))
  for (const name of orphanedFiles) await rm(join(attachmentsDir, name), { force: true })
}

async function findFilesOlderThanDay(folder: string, names: string[]): Promise<string[]> {
  const oldFiles: string[] = []
  for (const name of names) {
    const { mtimeMs } = await stat(join(folder, name))
    if (Date.now() - mtimeMs > DAY_MS) oldFiles.push(name)
  }
  return oldFiles
}

async function listFiles(folder: string): Promise<string[]> {
  try {
    return await readdir(folder)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}
