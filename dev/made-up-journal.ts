/** What the empty journal of the tests and the ten-year one have in common. */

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

/** Opens a copy of a made-up journal's file as this process's own. Answers how to close it. */
export function openCopy(journal: string): () => void {
  const leaveHome = moveIntoTestHome()
  mkdirSync(getDbDir(), { recursive: true })
  copyFileSync(journal, getDbPath())
  initDatabase()
  markDatabaseReady()
  return () => {
    closeDatabase()
    leaveHome()
  }
}

/** Migrating takes longer than copying a migrated file, so one is kept in the system's temporary folder. */
export function emptyJournal(): string {
  const schema = JSON.stringify([MIGRATIONS, SPEED_INDEXES])
  const path = join(tmpdir(), `orvale-empty-journal-${createHash('sha256').update(schema).digest('hex').slice(0, 16)}`)
  if (existsSync(path)) return path
  const unfinished = `${path}.${randomUUID()}`
  const connection = openEncryptedDatabase(unfinished, testDatabaseKeyHex())
  runMigrations(connection, MIGRATIONS)
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
  renameSync(unfinished, path)
  return path
}

/** Takes a row's values by their names. Records call a column "legacy_…" where the journal itself says only "…". */
export function insertStatement(table: string, row: object): string {
  const fields = Object.keys(row)
  const columns = fields.map((field) => field.replace('legacy_', ''))
  const values = fields.map((field) => `@${field}`)
  return `insert into ${table} (${columns.join(', ')}) values (${values.join(', ')})`
}
