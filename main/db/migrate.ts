/**
 * Updates the schema of a journal's database. Each migration and its number in `user_version` are stored in one
 * transaction. If the program is interrupted, the next start continues with the first migration that is missing.
 */

import { type Migration, MigrationApplyError, MigrationCompatibilityError } from '#db/migrations/migration.ts'
import type { Logger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { MIGRATION_REPAIRS } from './migration-repairs.ts'
import type { Connection } from './open-encrypted-database.ts'
import { tableExists } from './schema.ts'

/** An older version of the program added a row to this table for each migration that it had applied. */
const LEGACY_JOURNAL_TABLE = '__legacy_migrations'

interface MigrationOptions {
  logger?: Logger
  onApplied?: (migration: Migration) => void
}

/** Applies all migrations that the database doesn't have yet, and returns them. */
export function runMigrations(
  connection: Connection,
  migrations: readonly Migration[],
  { logger, onApplied }: MigrationOptions = {},
): Migration[] {
  const latestVersion = migrations.at(-1)?.version ?? 0
  const currentVersion = readUserVersion(connection) || bridgeLegacyJournal(connection, migrations.length)
  if (currentVersion > latestVersion) {
    throw new MigrationCompatibilityError(
      `Local database schema version ${currentVersion} is newer than this app supports (${latestVersion}).`,
    )
  }

  const pending = migrations.filter((migration) => migration.version > currentVersion)
  for (const migration of pending) {
    applyWithRepair(connection, migration, logger)
    onApplied?.(migration)
  }
  return pending
}

function readUserVersion(connection: Connection): number {
  return Number(connection.pragma('user_version', { simple: true }))
}

/**
 * Returns how many migrations an older version of the program has applied, and stores this number in `user_version`.
 * That version didn't use `user_version`, but added a row to a table for each migration.
 */
function bridgeLegacyJournal(connection: Connection, supportedCount: number): number {
  if (!tableExists(connection, LEGACY_JOURNAL_TABLE)) return 0
  const appliedCount = Number(connection.prepare(`select count(*) from ${LEGACY_JOURNAL_TABLE}`).pluck().get())
  if (appliedCount > supportedCount) {
    throw new MigrationCompatibilityError(
      `Legacy migration journal contains ${appliedCount} entries, but this app supports only ${supportedCount}.`,
    )
  }
  if (appliedCount > 0) connection.transaction(() => connection.pragma(`user_version = ${appliedCount}`))()
  return appliedCount
}

function applyWithRepair(connection: Connection, migration: Migration, logger?: Logger) {
  try {
    applyOne(connection, migration, logger)
  } catch (error) {
    const repair = MIGRATION_REPAIRS[migration.version]
    if (!repair) throw error
    logger?.warn(`Migration ${migration.tag} failed; attempting aggressive repair`, { error: getErrorMessage(error) })
    applyOne(connection, migration, logger, repair)
  }
}

function applyOne(
  connection: Connection,
  migration: Migration,
  logger?: Logger,
  repair?: (connection: Connection) => void,
) {
  logger?.info(`${repair ? 'Repairing and applying' : 'Applying'} migration ${migration.tag}`)
  const restoreForeignKeys = switchOffForeignKeys(connection)
  try {
    applyInTransaction(connection, migration, repair)
  } catch (error) {
    logger?.error(`Migration ${migration.tag} failed; rolled back`, { error: getErrorMessage(error) })
    try {
      restoreForeignKeys()
    } catch (restoreError) {
      throw new Error(
        `Migration ${migration.tag} failed and foreign-key state could not be restored. ` +
          `Migration error: ${getErrorMessage(error)}. Restore error: ${getErrorMessage(restoreError)}`,
        { cause: error },
      )
    }
    throw error
  }
  restoreForeignKeys()
}

/**
 * Switches off foreign keys, because dropping a table would otherwise also delete the rows that refer to it. Returns a
 * function that restores the previous setting. Call this before a transaction begins, because SQLite ignores the change
 * during a transaction.
 */
function switchOffForeignKeys(connection: Connection): () => void {
  const wereOn = connection.pragma('foreign_keys', { simple: true })
  if (wereOn) connection.pragma('foreign_keys = off')
  return () => connection.pragma(`foreign_keys = ${wereOn ? 'on' : 'off'}`)
}

function applyInTransaction(connection: Connection, migration: Migration, repair?: (connection: Connection) => void) {
  const repairAndApply = connection.transaction(() => {
    repair?.(connection)
    runStatements(connection, migration)
    connection.pragma(`user_version = ${migration.version}`)
  })
  repairAndApply.immediate()
}

function runStatements(connection: Connection, { version, tag, statements }: Migration) {
  for (const [index, statement] of statements.entries()) {
    try {
      connection.exec(statement)
    } catch (error) {
      throw new MigrationApplyError(version, tag, index, error)
    }
  }
}
