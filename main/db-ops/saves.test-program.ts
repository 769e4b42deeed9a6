/**
 * A program that saves one day after the other until it is killed. It prints each day as soon as it is saved, so that a
 * test can check whether all of these days survive the crash.
 */

import { writeSync } from 'node:fs'
import { configureLogger } from '#services/logging/logger.ts'
import { setDEK } from '../crypto/unlocked-key.ts'
import { initDatabase, markDatabaseReady } from '../db/connection.ts'
import { upsertEntry } from './entries.ts'

const [dek = '', from = ''] = process.argv.slice(2)
configureLogger({ consoleLevel: 'silent', fileLogging: false })
setDEK(Buffer.from(dek, 'hex'))
initDatabase()
markDatabaseReady()
for (let save = Number(from); ; save++) {
  const day = new Date(save * 86_400_000).toISOString().slice(0, 10)
  const text = `Save ${save}`
  upsertEntry({ entry_date: day, content: JSON.stringify([{ type: 'paragraph', content: [{ type: 'text', text }] }]) })
  writeSync(1, `${day} ${text}\n`)
}
