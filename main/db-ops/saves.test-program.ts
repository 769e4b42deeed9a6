/**
 * A program that a test kills while it is running. It saves the journal entries of one day after another, and prints
 * each day as soon as it is saved. The test then checks whether all printed days have survived the crash.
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
