/**
 * Opens and closes the journal's database. There is only one connection, which the whole main process uses. It is
 * opened when the user unlocks the journal, and it is ready when the request "db:init" has prepared the journal
 * completely.
 */

import { mkdirSync, writeFileSync } from 'node:fs'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { LOCAL_TABLES } from '#db/migrations/local-tables.ts'
import { MigrationCompatibilityError } from '#db/migrations/migration.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import { SYNC_STATE_TABLES } from '#db/migrations/sync-state-tables.ts'
import { createLogger } from '#services/logging/logger.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { getDatabaseKeyHex, isUnlocked } from '../crypto/unlocked-key.ts'
import { getDbDir, getDbPath } from '../paths.ts'
import { runMigrations } from './migrate.ts'
import { type Connection, openEncryptedDatabase } from './open-encrypted-database.ts'

const log = createLogger('Database')

let journal: { connection: Connection; userId: string; ready: boolean } | null = null

export const NO_OPEN_JOURNAL = 'The journal database is not open'

export function getDatabase(): Connection {
  if (!journal) throw new Error(NO_OPEN_JOURNAL)
  return journal.connection
}

export function isDatabaseOpen(): boolean {
  return journal !== null
}

export function isDatabaseInitialized(): boolean {
  return journal?.ready === true
}

export function markDatabaseReady(): void {
  if (journal) journal.ready = true
}

/**
 * Returns the id of the user whose database is open. The database can stay open while the journal is locked, so that a
 * running sync cycle can store the rows that it has pulled. Requests from the page use `getActiveUserId` instead.
 */
export function getCurrentUserId(): string | null {
  return journal?.userId ?? null
}

/**
 * Returns the id of the user who may use the journal now. Returns null if the journal is locked or not prepared yet.
 */
export function getActiveUserId(): string | null {
  return isDatabaseInitialized() && isUnlocked() ? getCurrentUserId() : null
}

/** Closes the journal if one is open. Its files can be deleted afterwards. */
export function closeDatabase(): void {
  const closedJournal = journal
  journal = null
  if (!closedJournal) return
  closedJournal.connection.close()
  addEmptyWriteAheadLogForBackups()
}

/**
 * Creates an empty write-ahead log, so that each backup of the journal's folder contains one. When a user restores a
 * backup, the empty log replaces the current log. Otherwise, SQLite would write the current log into the restored
 * database and damage it.
 */
function addEmptyWriteAheadLogForBackups(): void {
  try {
    writeFileSync(`${getDbPath()}-wal`, '', { flag: 'wx' })
  } catch {
    // Ignore the error. Either another process has opened the journal and created the log, or the folder was deleted.
  }
}

/**
 * Closes the journal, so that nothing of it stays in memory. Call this before wiping the key. The next unlock opens the
 * journal again.
 */
export function lockDatabase(): void {
  closeDatabase()
}

/**
 * Opens the journal of the user whose id is in the user cache, and updates its schema.
 *
 * If a migration fails, the connection is closed. With `preserveConnectionOnMigrationFailure`, it stays open, so that
 * the caller can look for unsynced rows before replacing the database with the backend's copy.
 *
 * The connection is closed in any case if the database must not be replaced. This is so if a newer version of the
 * program has written the database, or if something like a full disk has caused the error.
 */
export function initDatabase({ preserveConnectionOnMigrationFailure = false } = {}): void {
  if (!isUnlocked()) throw new Error('Cannot initialize database - encryption not unlocked')
  const userId = loadUserCache()?.user_id
  if (!userId) throw new Error('Cannot initialize database - no user cache found')

  if (journal && journal.userId !== userId) closeDatabase()
  if (journal?.ready) return

  journal ??= { connection: openJournalFile(), userId, ready: false }
  try {
    migrateSchema(journal.connection)
  } catch (error) {
    const isFileIntact = error instanceof MigrationCompatibilityError || isEnvironmentError(error)
    const needsRecovery = !isFileIntact
    const connectionPreserved = preserveConnectionOnMigrationFailure && needsRecovery
    log.error('Database initialization failed', { ...getErrorDetails(error), connectionPreserved })
    if (!connectionPreserved) closeDatabase()
    throw error
  }
  log.info('Database opened and migrated')
}

/**
 * Returns whether something other than a damaged database has caused the error, such as a full disk, too little memory,
 * or a file that may not be written.
 */
function isEnvironmentError(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const code = 'code' in error ? String(error.code) : ''
  return ENVIRONMENT_ERROR_CODES.test(code) || isEnvironmentError(error.cause)
}

const ENVIRONMENT_ERROR_CODES = /^SQLITE_(FULL|IOERR|NOMEM|BUSY|READONLY|CANTOPEN)/

function openJournalFile(): Connection {
  try {
    mkdirSync(getDbDir(), { recursive: true, mode: 0o700 })
    return openEncryptedDatabase(getDbPath(), getDatabaseKeyHex())
  } catch (error) {
    log.error('Failed to open encrypted database', getErrorDetails(error))
    throw error
  }
}

function migrateSchema(connection: Connection) {
  const applied = runMigrations(connection, MIGRATIONS, { logger: log })
  if (applied.length > 0) log.info('Applied migrations', { count: applied.length, tags: applied.map(({ tag }) => tag) })
  else log.debug('No pending migrations')
  createMissingTablesAndIndexes(connection)
}

const UNVERSIONED_SCHEMA = { indexes: SPEED_INDEXES, 'sync tables': SYNC_STATE_TABLES, 'local tables': LOCAL_TABLES }

/**
 * Creates the tables and indexes that don't belong to a migration, if they are missing. If this fails, the journal is
 * slow or can't be synced, but it is intact. So the error is only logged: if it were thrown, the journal would be
 * replaced with the backend's copy.
 */
function createMissingTablesAndIndexes(connection: Connection) {
  for (const [name, statements] of Object.entries(UNVERSIONED_SCHEMA)) {
    try {
      connection.transaction(() => {
        for (const statement of statements) connection.exec(statement)
      })()
    } catch (error) {
      log.warn(`Failed to create ${name}`, getErrorDetails(error))
    }
  }
}

function getErrorDetails(error: unknown) {
  if (!(error instanceof Error)) return { error: String(error) }
  const { message, cause } = error
  return cause instanceof Error ? { error: message, cause: cause.message } : { error: message }
}
