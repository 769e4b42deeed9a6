import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { testDatabaseKeyHex } from '#dev/test-user.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { time } from './figures.ts'

/** What the work below takes on the computer that the budgets were made for. */
const EXPECTED_MS = 30
const DAYS = 500

/**
 * How many times as long this computer needs now for what most figures consist of: an encrypted file is written and read, and
 * its texts are parsed, all by bare library calls. On a slow or busy one the budgets grow as much, so that whatever is over its
 * budget is our own doing.
 */
export function measurePace(): number {
  const folder = mkdtempSync(join(tmpdir(), 'orvale-pace-'))
  const connection = openEncryptedDatabase(join(folder, 'journal'), testDatabaseKeyHex())
  try {
    connection.exec('create table days (content text)')
    const text = 'We walked along the river until it was dark.'
    const day = JSON.stringify(Array.from({ length: 40 }, (_, id) => ({ id, text })))
    const add = connection.prepare('insert into days values (?)')
    const read = connection.prepare<[], string>('select content from days').pluck()
    const ms = time(() => {
      connection.transaction(() => {
        connection.exec('delete from days')
        for (let count = 0; count < DAYS; count++) add.run(day)
      })()
      for (const content of read.all()) JSON.parse(content)
    })
    return Math.max(1, ms / EXPECTED_MS)
  } finally {
    connection.close()
    rmSync(folder, { recursive: true })
  }
}
