import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { join, parse } from 'node:path'
import type { OpenLogFile } from './logger.ts'

/**
 * Log files in one folder. A full one makes room for a new one and stays beside it as "<name>.old.log", so that what led
 * to a fault is still there. Each record is on disk when `write` returns, also when the process dies right after, and
 * several processes may write to one file.
 */
export function logFilesIn(folder: string): OpenLogFile {
  return ({ name, maxBytes }) => {
    const file = join(folder, name)
    const olderFile = join(folder, `${parse(name).name}.old.log`)
    return {
      write: (record) => {
        const line = `${record}\n`
        const size = statSync(file, { throwIfNoEntry: false })?.size
        if (size === undefined) mkdirSync(folder, { recursive: true, mode: 0o700 })
        else if (size + Buffer.byteLength(line) > maxBytes) renameSync(file, olderFile)
        appendFileSync(file, line, { mode: 0o600 })
      },
    }
  }
}
