/**
 * Brings a file's schema up to date. Each migration commits together with its number in `user_version`, so a file is
 * always at exactly one version, whatever interrupts the program; the next start goes on from there.
 */

import { type Migration, MigrationApplyError, MigrationCompatibilityError } from '#db/migrations/migration.ts'
import type { Logger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import { MIGRATION_REPAIRS } from './migration-repairs.ts'
import type { Connection } from './open-encrypted-database.ts'
import { tableExists } from './schema.ts'

/** Where an older program kept one row for each migration it had applied. */
const LEGACY_JOURNAL_TABLE = '__legacy_migrations'

interface MigrationOptions {
  logger?: Logger
  onApplied?: (migration: Migration) => void
}

/** Answers the migrations that this call applied. */
export function runMigrations(
  connection: Connection,
  migrations: readonly Migration[],
  { logger, onApplied }: MigrationOptions = {},
): Migration[] {
  const latest = migrations.at(-1)?.version ?? 0
  const current = userVersion(connection) || bridgeLegacyJournal(connection, migrations.length)
  if (current > latest) {
    throw new MigrationCompatibilityError(
      `Local database schema version ${current} is newer than this app supports (${latest}).`,
    )
  }

  const pending = migrations.filter((migration) => migration.version > current)
  for (const migration of pending) {
    applyWithRepair(connection, migration, logger)
    onApplied?.(migration)
  }
  return pending
}

function userVersion(connection: Connection): number {
  return Number(connection.pragma('user_version', { simple: true }))
}

/** A file of the older program has no version yet; its number of journal rows becomes that. */
function bridgeLegacyJournal(connection: Connection, supported: number): number {
  if (!tableExists(connection, LEGACY_JOURNAL_TABLE)) return 0
  const applied = Number(connection.prepare(`select count(*) from ${LEGACY_JOURNAL_TABLE}`).pluck().get())
  if (applied > supported) {
    throw new MigrationCompatibilityError(
      `Legacy migration journal contains ${applied} entries, but this app supports only ${supported}.`,
    )
  }
  if (applied > 0) connection.transaction(() => connection.pragma(`user_version = ${applied}`))()
  return applied
}

function applyWithRepair(connection: Connection, migration: Migration, logger?: Logger) {
  try {
    apply(connection, migration, logger)
  } catch (error) {
    const repair = MIGRATION_REPAIRS[migration.version]
    if (!repair) throw error
    logger?.warn(`Migration ${migration.tag} failed; attempting aggressive repair`, { error: errorText(error) })
    apply(connection, migration, logger, repair)
  }
}

function apply(
  connection: Connection,
  migration: Migration,
  logger?: Logger,
  repair?: (connection: Connection) => void,
) {
  logger?.info(`${repair ? 'Repairing and applying' : 'Applying'} migration ${migration.tag}`)
  // Dropping or rebuilding a table would otherwise delete what refers to it. Inside a transaction SQLite ignores this.
  const foreignKeys = connection.pragma('foreign_keys', { simple: true })
  if (foreignKeys) connection.pragma('foreign_keys = off')

  const failure = attempt(() => applyInTransaction(connection, migration, repair))
  if (failure) logger?.error(`Migration ${migration.tag} failed; rolled back`, { error: errorText(failure.error) })

  const restoring = attempt(() => connection.pragma(`foreign_keys = ${foreignKeys ? 'on' : 'off'}`))
  if (failure && restoring) {
    throw new Error(
      `Migration ${migration.tag} failed and foreign-key state could not be restored. ` +
        `Migration error: ${errorText(failure.error)}. Restore error: ${errorText(restoring.error)}`,
      { cause: failure.error },
    )
  }
  const thrown = failure ?? restoring
  if (thrown) throw thrown.error
}

function applyInTransaction(connection: Connection, migration: Migration, repair?: (connection: Connection) => void) {
  const run = connection.transaction(() => {
    repair?.(connection)
    migration.statements.forEach((statement, index) => {
      try {
        connection.exec(statement)
      } catch (error) {
        throw new MigrationApplyError(migration.version, migration.tag, index, error)
      }
    })
    connection.pragma(`user_version = ${migration.version}`)
  })
  run.immediate()
}

function attempt(action: () => unknown): { error: unknown } | null {
  try {
    action()
    return null
  } catch (error) {
    return { error }
  }
}
