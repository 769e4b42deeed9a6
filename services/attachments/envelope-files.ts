/** The encrypted image files. One is written whole or not at all, and never changed afterwards. */

import { mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i

/** Ids also come from other devices. Only a UUID becomes a file name, so none can lead out of the folder. */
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

/** Answers once the file is safe from a power cut, so that no entry ever names an image that was still on its way. */
export async function writeAttachmentEnvelopeAtomically(path: string, envelope: Uint8Array): Promise<void> {
  const folder = dirname(path)
  const unfinished = join(folder, `.${basename(path, '.ovat')}.${process.pid}.${Date.now()}.partial`)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  try {
    const file = await open(unfinished, 'wx', 0o600)
    try {
      await file.writeFile(envelope)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(unfinished, path)
    await storeNames(folder)
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {})
    throw error
  }
}

/** A file's new name is safe only when its folder is stored too. Not every system has to be asked for that, or can be. */
async function storeNames(folder: string): Promise<void> {
  const directory = await open(folder).catch(() => null)
  await directory?.sync().catch(() => {})
  await directory?.close()
}

/** Answers null when there is no such file. */
export async function readAttachmentEnvelope(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}
