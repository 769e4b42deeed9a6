import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { testDatabaseKeyHex } from '#dev/test-user.ts'
import { closeDatabase, getDatabase, initDatabase } from '#main/db/connection.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { type Connection, openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { getDbPath } from '#main/paths.ts'
import { countUnsyncedByTable } from '#main/sync/sync-store.ts'
import { type Measurement, medianTime } from './measurement.ts'

export function measureDatabase(): Measurement[] {
  const close = openTenYearJournal()
  try {
    return [measureMigrations(), measureOpening(), measureUnsyncedCount()]
  } finally {
    close()
  }
}

/** Measures how long all migrations take on an empty database. The baseline is the time for only running their SQL. */
function measureMigrations(): Measurement {
  const folder = mkdtempSync(join(tmpdir(), 'orvale-bench-'))
  let fileCount = 0
  let connection: Connection
  const openEmptyFile = () => {
    connection = openEncryptedDatabase(join(folder, String(fileCount++)), testDatabaseKeyHex())
  }
  const statements = MIGRATIONS.flatMap((migration) => migration.statements)
  const runStatements = () => {
    connection.transaction(() => {
      for (const sql of statements) connection.exec(sql)
    })()
  }
  const ms = medianTime(() => runMigrations(connection, MIGRATIONS), { before: openEmptyFile })
  const baseline = medianTime(runStatements, { before: openEmptyFile })
  rmSync(folder, { recursive: true })
  return { what: 'migrate an empty file', ms, budget: 150, baseline }
}

/** Measures how long it takes to open the journal. The baseline is the time for only opening the encrypted file. */
function measureOpening(): Measurement {
  const openFile = () => openEncryptedDatabase(getDbPath(), testDatabaseKeyHex(), { readonly: true }).close()
  const ms = medianTime(initDatabase, { before: closeDatabase })
  return { what: 'open and migrate at unlock', ms, budget: 100, baseline: medianTime(openFile) }
}

/** Measures how long it takes to count the unsynced rows. The baseline is a prepared statement that does the same. */
function measureUnsyncedCount(): Measurement {
  const countTable = (table: string) => `(select count(*) from ${table} where sync_status in ('dirty', 'syncing'))`
  const statement = getDatabase().prepare(`select ${SYNCED_TABLES.map(countTable).join(', ')}`)
  const baseline = medianTime(() => statement.get())
  return { what: 'count unsynced rows', ms: medianTime(countUnsyncedByTable), budget: 1, baseline }
}
