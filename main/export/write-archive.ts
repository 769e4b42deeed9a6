import { rmSync } from 'node:fs'
import { open, rename, rm } from 'node:fs/promises'
import { type PassThrough, Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { wipe } from '#services/crypto/sodium.ts'

export interface ArchiveMember {
  name: string
  /**
   * Returns the file's contents. Called right before they are written to the archive. Afterwards, they are wiped from
   * memory.
   */
  open: () => Promise<Buffer>
}

/**
 * Writes a ZIP archive. It gets a temporary name until it is complete, so that an existing file is only replaced if
 * everything works.
 */
export async function writeArchiveAtomically(path: string, members: Iterable<ArchiveMember>): Promise<void> {
  const temporaryPath = `${path}.${process.pid}.${Date.now()}.partial`
  // Delete the temporary file if the user quits during the export. It contains parts of the journal without encryption.
  const removeAtExit = () => rmSync(temporaryPath, { force: true })
  process.once('exit', removeAtExit)
  try {
    await pipeline(createZipStream(members), (chunks) => writeInSyncedSteps(temporaryPath, chunks))
    await rename(temporaryPath, path)
  } catch (error) {
    await rm(temporaryPath, { force: true }).catch(() => {})
    throw error
  } finally {
    process.off('exit', removeAtExit)
  }
}

/**
 * Writes a file, and waits every few megabytes until they are on the disk. Otherwise the system would collect gigabytes
 * in memory and write them at the end, and saving the journal would have to wait for that.
 */
async function writeInSyncedSteps(path: string, chunks: AsyncIterable<Buffer>): Promise<void> {
  const file = await open(path, 'wx', 0o600) // other users of this computer must not read the journal
  try {
    let unsyncedBytes = 0
    for await (const chunk of chunks) {
      await file.appendFile(chunk)
      unsyncedBytes += chunk.length
      if (unsyncedBytes < SYNC_INTERVAL_BYTES) continue
      await file.datasync()
      unsyncedBytes = 0
    }
    await file.sync()
  } finally {
    await file.close()
  }
}

const SYNC_INTERVAL_BYTES = 8 * 1024 * 1024

/** Returns the archive as a stream. Only one of its files is in memory at a time. */
function createZipStream(members: Iterable<ArchiveMember>): Readable {
  const zip = new ZipFile()
  const output = zip.outputStream as PassThrough
  let currentBytes: Buffer | null = null
  const wipeCurrentFile = () => {
    if (currentBytes) wipe(currentBytes)
    currentBytes = null
  }
  const addMembers = async () => {
    for (const member of members) {
      const provideStream = await addFileWhenPreviousIsDone(zip, member.name)
      wipeCurrentFile() // this is the previous file, which is compressed by now
      currentBytes = await member.open()
      if (output.destroyed) return wipeCurrentFile()
      provideStream(null, Readable.from(splitIntoSlices(currentBytes)))
    }
    zip.end()
  }
  addMembers().catch((error) => output.destroy(error))
  return output.on('close', wipeCurrentFile)
}

type ProvideStream = (error: null, contents: Readable) => void

/**
 * Adds a file to the archive. The promise resolves when all previous files are compressed. Its result is a function:
 * call it to provide the contents of the new file.
 */
function addFileWhenPreviousIsDone(zip: ZipFile, name: string): Promise<ProvideStream> {
  return new Promise((resolve) => zip.addReadStreamLazy(name, { compressionLevel: 6 }, resolve))
}

/** Splits a file into slices. Calculating the checksum of a whole image in one go would block the main process. */
function* splitIntoSlices(bytes: Buffer): Generator<Buffer> {
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) yield bytes.subarray(start, start + SLICE_BYTES)
}

const SLICE_BYTES = 256 * 1024
