import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { testDatabaseKeyHex } from '#dev/test-user.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { medianTime } from './measurement.ts'

/** Milliseconds that the work in `measureComputerSlowdown` takes on the computer for which the budgets were made. */
const EXPECTED_MS = 30
const ROWS = 500

/**
 * Returns how many times slower this computer is than the one for which the budgets were made, or 1 if it is faster.
 * The time budgets are multiplied by this number, because a slow or busy computer would exceed them.
 *
 * The measured work is typical for the program: writing an encrypted database, reading it, and parsing JSON. It only
 * calls libraries. So if our own code becomes slower, the budgets stay the same.
 */
export function measureComputerSlowdown(): number {
  const folder = mkdtempSync(join(tmpdir(), 'orvale-pace-'))
  const connection = openEncryptedDatabase(join(folder, 'journal'), testDatabaseKeyHex())
  try {
    connection.exec('create table days (content text)')
    const text = 'We walked along the river until it was dark.'
    const content = JSON.stringify(Array.from({ length: 40 }, (_, id) => ({ id, text })))
    const insert = connection.prepare('insert into days values (?)')
    const read = connection.prepare<[], string>('select content from days').pluck()
    const ms = medianTime(() => {
      connection.transaction(() => {
        connection.exec('delete from days')
        for (let count = 0; count < ROWS; count++) insert.run(content)
      })()
      for (const row of read.all()) JSON.parse(row)
    })
    return Math.max(1, ms / EXPECTED_MS)
  } finally {
    connection.close()
    rmSync(folder, { recursive: true })
  }
}
