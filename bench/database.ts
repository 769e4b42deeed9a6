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

export function measure(): Measurement[] {
  const close = openTenYearJournal()
  try {
    return [measureMigrations(), measureOpening(), measureUnsyncedCount()]
  } finally {
    close()
  }
}

function measureMigrations(): Measurement {
  const folder = mkdtempSync(join(tmpdir(), 'orvale-bench-'))
  let fileCount = 0
  let connection: Connection
  const openEmptyFile = () => {
    connection = openEncryptedDatabase(join(folder, String(fileCount++)), testDatabaseKeyHex())
  }
  const ms = medianTime(() => runMigrations(connection, MIGRATIONS), { before: openEmptyFile })
  const statements = MIGRATIONS.flatMap((migration) => migration.statements)
  const baseline = medianTime(
    () => connection.transaction(() => statements.forEach((sql) => void connection.exec(sql)))(),
    {
      before: openEmptyFile,
    },
  )
  rmSync(folder, { recursive: true })
  return { what: 'migrate an empty file', ms, budget: 150, baseline }
}

function measureOpening(): Measurement {
  const ms = medianTime(initDatabase, { before: closeDatabase })
  const baseline = medianTime(() =>
    openEncryptedDatabase(getDbPath(), testDatabaseKeyHex(), { readonly: true }).close(),
  )
  return { what: 'open and migrate at unlock', ms, budget: 100, baseline }
}

function measureUnsyncedCount(): Measurement {
  const counts = SYNCED_TABLES.map(
    (table) => `(select count(*) from ${table} where sync_status in ('dirty', 'syncing'))`,
  )
  const countRows = getDatabase().prepare(`select ${counts.join(', ')}`)
  return {
    what: 'count unsynced rows',
    ms: medianTime(countUnsyncedByTable),
    budget: 1,
    baseline: medianTime(() => countRows.get()),
  }
}
