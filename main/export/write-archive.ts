import { rmSync } from 'node:fs'
import { open, rename, rm } from 'node:fs/promises'
import { type PassThrough, Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { wipe } from '#services/crypto/sodium.ts'

export interface ArchiveMember {
  name: string
  /** Called when it is the member's turn. The bytes are wiped once they are in the archive. */
  open: () => Promise<Buffer>
}

/** Writes a ZIP file beside the path and then moves it there, so that an earlier one stays until this one is whole. */
export async function writeArchiveAtomically(path: string, members: Iterable<ArchiveMember>): Promise<void> {
  const unfinished = `${path}.${process.pid}.${Date.now()}.partial`
  // Whoever quits meanwhile must not leave half of their journal behind in plain text, under a name that nobody knows.
  const removeAtExit = () => rmSync(unfinished, { force: true })
  process.once('exit', removeAtExit)
  try {
    await pipeline(zipOf(members), (chunks) => writeThrough(unfinished, chunks))
    await rename(unfinished, path)
  } catch (error) {
    await rm(unfinished, { force: true }).catch(() => {})
    throw error
  } finally {
    process.off('exit', removeAtExit)
  }
}

/**
 * Has the disk store every few megabytes at once. Gigabytes that the system still holds back in the end would keep each
 * save of the journal waiting behind them.
 */
async function writeThrough(path: string, chunks: AsyncIterable<Buffer>): Promise<void> {
  const file = await open(path, 'wx', 0o600) // the journal in plain text, for nobody else on this machine
  try {
    let unstored = 0
    for await (const chunk of chunks) {
      await file.appendFile(chunk)
      unstored += chunk.length
      if (unstored < STORED_AT_ONCE) continue
      await file.datasync()
      unstored = 0
    }
    await file.sync()
  } finally {
    await file.close()
  }
}

const STORED_AT_ONCE = 8 * 1024 * 1024

/** Holds one member in memory at a time. */
function zipOf(members: Iterable<ArchiveMember>): Readable {
  const zip = new ZipFile()
  const output = zip.outputStream as PassThrough
  let current: Buffer | null = null
  const wipeCurrent = () => {
    if (current) wipe(current)
    current = null
  }
  const openNext = async (member: ArchiveMember) => {
    // Only now is the one before surely compressed.
    wipeCurrent()
    const bytes = await member.open()
    if (output.destroyed) wipe(bytes)
    current = bytes
    return Readable.from(slicesOf(bytes))
  }
  const waiting = members[Symbol.iterator]()
  const addNext = () => {
    const { value: member, done } = waiting.next()
    if (done) return zip.end()
    zip.addReadStreamLazy(member.name, { compressionLevel: 6 }, (answer) => {
      openNext(member)
        .then((stream) => {
          addNext()
          answer(null, stream)
        })
        .catch((error) => output.destroy(error))
    })
  }
  addNext()
  return output.on('close', wipeCurrent)
}

/** The checksum of a whole photo at once would hold up the window. */
function* slicesOf(bytes: Buffer): Generator<Buffer> {
  for (let start = 0; start < bytes.length; start += SLICE) yield bytes.subarray(start, start + SLICE)
}

const SLICE = 256 * 1024
