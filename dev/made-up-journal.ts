/** What the empty journal of the tests and the ten-year one have in common. */
import { copyFileSync, mkdirSync } from 'node:fs'
import { closeDatabase, initDatabase, markDatabaseReady } from '#main/db/connection.ts'
import { getDbDir, getDbPath } from '#main/paths.ts'
import { moveIntoTestHome } from './test-user.ts'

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

/** Takes a row's values by their names. Records call a column "legacy_…" where the journal itself says only "…". */
export function insertStatement(table: string, row: object): string {
  const fields = Object.keys(row)
  const columns = fields.map((field) => field.replace('legacy_', ''))
  const values = fields.map((field) => `@${field}`)
  return `insert into ${table} (${columns.join(', ')}) values (${values.join(', ')})`
}
