/** Reads and writes the encrypted image files. A file never changes after it has been written. */

import { mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/**
 * Returns the path of an image's encrypted file. Throws if the id isn't a UUID: ids also come from other devices, and
 * an id such as "../x" would lead out of the folder.
 */
export function attachmentPath(folder: string, attachmentId: string): string {
  if (!UUID.test(attachmentId)) throw new InvalidAttachmentIdError()
  return join(folder, `${attachmentId}.ovat`)
}

class InvalidAttachmentIdError extends Error {
  override name = 'InvalidAttachmentIdError'
  constructor() {
    super('Invalid attachment id')
  }
}

/**
 * Writes an encrypted image completely or not at all. When the promise resolves, the file is on the disk and survives a
 * power cut. Only then may an entry refer to the image.
 */
export async function writeAttachmentEnvelopeAtomically(path: string, envelope: Uint8Array): Promise<void> {
  const folder = dirname(path)
  const temporaryPath = join(folder, `.${basename(path, '.ovat')}.${process.pid}.${Date.now()}.partial`)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  try {
    const file = await open(temporaryPath, 'wx', 0o600)
    try {
      await file.writeFile(envelope)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporaryPath, path)
    await flushFolder(folder)
  } catch (error) {
    await rm(temporaryPath, { force: true }).catch(() => {})
    throw error
  }
}

/**
 * Writes the folder's list of file names to the disk. Without this, a power cut can undo the renaming of a file. Errors
 * are ignored, because some systems don't support this or don't need it.
 */
async function flushFolder(folder: string): Promise<void> {
  const directory = await open(folder).catch(() => null)
  await directory?.sync().catch(() => {})
  await directory?.close()
}

/** Returns the encrypted image, or null if the file doesn't exist. */
export async function readAttachmentEnvelope(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}
