/** Creates and opens the journal files that tests and benchmarks use. */

import { createHash, randomUUID } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import { closeDatabase, initDatabase, markDatabaseReady } from '#main/db/connection.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { getDbDir, getDbPath } from '#main/paths.ts'
import { moveIntoTestHome, testDatabaseKeyHex } from './test-user.ts'

/**
 * Copies a journal file into a temporary home folder, and opens the copy in this process. Returns a function that
 * closes and deletes the copy.
 */
export function openJournalCopy(journalFile: string): () => void {
  const leaveHome = moveIntoTestHome()
  mkdirSync(getDbDir(), { recursive: true })
  copyFileSync(journalFile, getDbPath())
  initDatabase()
  markDatabaseReady()
  return () => {
    closeDatabase()
    leaveHome()
  }
}

/**
 * Returns the path of an empty journal file that has all tables. The file is kept in the system's temporary folder,
 * because copying it is faster than running all migrations again.
 */
export function getEmptyJournalFile(): string {
  const schema = JSON.stringify([MIGRATIONS, SPEED_INDEXES])
  const schemaHash = createHash('sha256').update(schema).digest('hex')
  const path = join(tmpdir(), `orvale-empty-journal-${schemaHash.slice(0, 16)}`)
  if (existsSync(path)) return path
  const temporaryPath = `${path}.${randomUUID()}`
  const connection = openEncryptedDatabase(temporaryPath, testDatabaseKeyHex())
  runMigrations(connection, MIGRATIONS)
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
  renameSync(temporaryPath, path)
  return path
}

/**
 * Returns an SQL statement that inserts a row, with a named placeholder for each value. A field such as `legacy_type`
 * is stored in the column `type`.
 */
export function createInsertStatement(table: string, row: object): string {
  const fields = Object.keys(row)
  const columns = fields.map((field) => field.replace('legacy_', ''))
  const placeholders = fields.map((field) => `@${field}`)
  return `insert into ${table} (${columns.join(', ')}) values (${placeholders.join(', ')})`
}
