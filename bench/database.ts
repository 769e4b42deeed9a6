import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { testDatabaseKeyHex } from '#dev/test-user.ts'
import { closeDatabase, getDatabase, initDatabase } from '#main/db/connection.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { type Connection, openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { getDbPath } from '#main/paths.ts'
import { countUnsyncedByTable } from '#main/sync/sync-store.ts'
import { type Figure, time } from './figures.ts'

export function figures(): Figure[] {
  const close = openTenYearJournal()
  try {
    return [migrateEmptyFile(), openJournal(), countUnsynced()]
  } finally {
    close()
  }
}

function migrateEmptyFile(): Figure {
  const folder = mkdtempSync(join(tmpdir(), 'orvale-bench-'))
  let files = 0
  let connection: Connection
  const before = () => {
    connection = openEncryptedDatabase(join(folder, String(files++)), testDatabaseKeyHex())
  }
  const ms = time(() => runMigrations(connection, MIGRATIONS), { before })
  const statements = MIGRATIONS.flatMap((migration) => migration.statements)
  const bare = time(() => connection.transaction(() => statements.forEach((sql) => void connection.exec(sql)))(), {
    before,
  })
  rmSync(folder, { recursive: true })
  return { what: 'migrate an empty file', ms, budget: 150, bare }
}

function openJournal(): Figure {
  const ms = time(initDatabase, { before: closeDatabase })
  const bare = time(() => openEncryptedDatabase(getDbPath(), testDatabaseKeyHex(), { readonly: true }).close())
  return { what: 'open and migrate at unlock', ms, budget: 100, bare }
}

function countUnsynced(): Figure {
  const counts = SYNCED_TABLES.map(
    (table) => `(select count(*) from ${table} where sync_status in ('dirty', 'syncing'))`,
  )
  const bare = getDatabase().prepare(`select ${counts.join(', ')}`)
  return { what: 'count unsynced rows', ms: time(countUnsyncedByTable), budget: 1, bare: time(() => bare.get()) }
}
