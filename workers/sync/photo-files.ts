/** The encrypted photos on this device: those that are missing come, those that nobody needs any more go. */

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
import { pushAgain, SETTLED } from './forgotten-deletions.ts'
import { inParallel } from './in-parallel.ts'
import type { SyncSession } from './session.ts'

const log = createLogger('AttachmentBlobSync')

export const PHOTOS_AT_ONCE = 4
/** Then the cycle ends, so that the next one carries the words that were written meanwhile. */
const PHOTO_TIME_MS = 60_000
const DAY_MS = 24 * 3600_000

/** Nobody waits for photos while a journal is being updated. */
export function isTimeForPhotos(session: SyncSession): boolean {
  session.photosSince ??= performance.now()
  return session.mode === 'normal' && performance.now() - session.photosSince < PHOTO_TIME_MS
}

type PhotoRow = Pick<AttachmentFileRecord, 'id'> & { storage_key?: unknown; metadata?: unknown }

/** Where the photo lies on the backend. */
export function assertStorageKey({ userId }: SyncSession, { id, storage_key }: PhotoRow): string {
  const key = `${userId}/${id}.ovat`
  if (storage_key !== key) throw new Error('Attachment storage key is invalid')
  return key
}

/** Throws unless this is the photo that its row describes. */
function assertIsPhoto({ dek }: SyncSession, { metadata }: PhotoRow, envelope: Buffer): void {
  if (envelope.length > MAX_ATTACHMENT_ENVELOPE_BYTES) throw new Error('Encrypted attachment is too large')
  const described = parseAttachmentMetadata(String(metadata))
  if (!described) throw new Error('Attachment metadata is invalid')
  const photo = decryptAttachmentBytes(envelope, dek)
  const { length } = photo
  wipe(photo)
  if (length !== described.bytes) throw new Error('Attachment size does not match authenticated metadata')
}

/**
 * Fetches the photos that are missing or damaged here, and answers whether there was time for all of them. Of those that
 * others have just written about, it also gives the backend back what it lacks: one device can bring a photo back that
 * another has deleted, and no longer have its file.
 */
export async function exchangePhotos(session: SyncSession, pulledIds: Set<string>): Promise<boolean> {
  const records = await session.journal.getAllActiveAttachmentFileRecords()
  const present = new Set(await listFiles(session.attachmentsDir))
  // A damaged one stays until a sound one takes its place.
  for (const id of await session.journal.takeDamagedImageIds()) present.delete(nameOf(id))
  const isPresent = ({ id }: AttachmentFileRecord) => present.has(nameOf(id))
  let isComplete = true
  const failures: unknown[] = []
  const wanted = records.filter((record) => !isPresent(record) || pulledIds.has(record.id))
  await inParallel(wanted, PHOTOS_AT_ONCE, async (record) => {
    const carry = isPresent(record) ? sendPhoto : fetchPhoto
    if (isTimeForPhotos(session)) {
      await carry(session, record).catch((error) => {
        failures.push(error)
        if (carry === sendPhoto) session.imagesToRepeat.push(record.id)
      })
    } else if (carry === fetchPhoto) isComplete = false
  })
  reportFailures('Attachment files were not synchronised; core sync remains usable', failures)
  const again = session.imagesToRepeat
  while (again.length > 0) await pushAgain(session, 'entry_attachments', again.splice(0, SETTLED))
  return isComplete
}

/** One line for all: without a connection, thousands can fail. */
export function reportFailures(what: string, failures: unknown[]): void {
  if (failures.length > 0) log.warn(what, { count: failures.length, firstError: getSyncIssue(failures[0]).message })
}

/** Unless the backend has it. */
export async function sendPhoto(session: SyncSession, row: PhotoRow): Promise<void> {
  const key = assertStorageKey(session, row)
  if ((await session.files.exists(key)).data) return
  const envelope = await readAttachmentEnvelope(attachmentPath(session.attachmentsDir, row.id))
  if (!envelope) return // what is left of the image is its row, and that goes alone
  assertIsPhoto(session, row, envelope)
  const { error } = await session.files.upload(key, envelope, { contentType: 'application/octet-stream' })
  if (error && !/already exists|duplicate/i.test(error.message)) throw error
}

async function fetchPhoto(session: SyncSession, record: AttachmentFileRecord): Promise<void> {
  const path = attachmentPath(session.attachmentsDir, record.id)
  const { data, error } = await session.files.download(assertStorageKey(session, record))
  if (error) throw error
  const envelope = Buffer.from(await data.arrayBuffer())
  assertIsPhoto(session, record, envelope)
  await writeAttachmentEnvelopeAtomically(path, envelope)
}

const ID_LENGTH = 36
const PHOTO_FILE = /^[0-9a-f-]{36}\.ovat$/i
const nameOf = (id: string) => `${id}.ovat`

/** A young file may belong to an image that is being added, and a deleted image may come back by an undo. */
export async function pruneOrphanedPhotos({ attachmentsDir, journal }: SyncSession): Promise<void> {
  const names = (await listFiles(attachmentsDir)).filter((name) => PHOTO_FILE.test(name) || name.endsWith('.partial'))
  const kept = new Set((await journal.getKeptAttachmentIds()).map(nameOf))
  const old: string[] = []
  for (const name of names) {
    if (kept.has(name)) continue
    const { mtimeMs } = await stat(join(attachmentsDir, name))
    if (Date.now() - mtimeMs > DAY_MS) old.push(name)
  }
  if (old.length === 0) return
  const shown = (await journal.getShownAttachmentIds(old.map((name) => name.slice(0, ID_LENGTH)))).map(nameOf)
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
