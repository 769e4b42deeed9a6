import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { join, parse } from 'node:path'
import type { OpenLogFile } from './logger.ts'

/**
 * Returns a function that opens log files in a folder. When a file is full, it is renamed to "<name>.old.log" and a new
 * one is started, so the newest messages are always kept.
 *
 * Each message is written at once, so that it isn't lost if the process crashes. Several processes may write to the
 * same file.
 */
export function createLogFileOpener(folder: string): OpenLogFile {
  return ({ name, maxBytes }) => {
    const file = join(folder, name)
    const fullFile = join(folder, `${parse(name).name}.old.log`)
    return {
      write: (message) => {
        const line = `${message}\n`
        const size = statSync(file, { throwIfNoEntry: false })?.size
        if (size === undefined) mkdirSync(folder, { recursive: true, mode: 0o700 })
        else if (size + Buffer.byteLength(line) > maxBytes) renameSync(file, fullFile)
        appendFileSync(file, line, { mode: 0o600 })
      },
    }
  }
}
