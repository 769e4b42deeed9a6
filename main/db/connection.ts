/**
 * The one open journal of the process. It is opened at unlock for the user in the cache, serves every data operation on
 * this thread, and is ready once "db:init" has prepared it completely.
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

/** The open journal. Callers run only while there is one. */
export function getDatabase(): Connection {
  if (!journal) throw new Error(NO_OPEN_JOURNAL)
  return journal.connection
}

export function isDatabaseOpen(): boolean {
  return journal !== null
}

/** Open and completely prepared. */
export function isDatabaseInitialized(): boolean {
  return journal?.ready === true
}

export function markDatabaseReady(): void {
  if (journal) journal.ready = true
}

/**
 * Whose journal is open. It goes on naming the user while the journal is locked, since a sync cycle that runs at that
 * moment still applies its pulled pages. Requests of the window ask `getActiveUserId`.
 */
export function getCurrentUserId(): string | null {
  return journal?.userId ?? null
}

/** Who may read and write the journal now: nobody while it is locked or not yet prepared. */
export function getActiveUserId(): string | null {
  return isDatabaseInitialized() && isUnlocked() ? getCurrentUserId() : null
}

/** Does nothing when no journal is open. Afterwards its files can be deleted. */
export function closeDatabase(): void {
  const closing = journal
  journal = null
  if (!closing) return
  closing.connection.close()
  leaveEmptyLog()
}

/**
 * A copy of the journal may be laid over an older one whose log is still there, and SQLite would write that into it. An
 * empty log is copied along and takes its place.
 */
function leaveEmptyLog(): void {
  try {
    writeFileSync(`${getDbPath()}-wal`, '', { flag: 'wx' })
  } catch {
    // Somebody else has the journal open, or it was deleted.
  }
}

/** For when the key is wiped next: nothing of the journal stays in memory, and the next unlock opens it again. */
export function lockDatabase(): void {
  closeDatabase()
}

/**
 * Opens the cached user's journal and brings its schema up to date. After a failed migration the connection stays open
 * if asked to, so that the caller can look for unsynced rows and have the file replaced. It is closed in any case when
 * that would be wrong: a file from a newer build is not for this one to judge, and after a full disk the next try succeeds.
 */
export function initDatabase({ preserveConnectionOnMigrationFailure = false } = {}): void {
  if (!isUnlocked()) throw new Error('Cannot initialize database - encryption not unlocked')
  const userId = loadUserCache()?.user_id
  if (!userId) throw new Error('Cannot initialize database - no user cache found')

  if (journal && journal.userId !== userId) closeDatabase()
  if (journal?.ready) return

  journal ??= { connection: openFile(), userId, ready: false }
  try {
    migrate(journal.connection)
  } catch (error) {
    const isFileSound = error instanceof MigrationCompatibilityError || isOfTheMachine(error)
    const connectionPreserved = preserveConnectionOnMigrationFailure && !isFileSound
    log.error('Database initialization failed', { ...describe(error), connectionPreserved })
    if (!connectionPreserved) closeDatabase()
    throw error
  }
  log.info('Database opened and migrated')
}

/** No room, no memory, no access: none of them says anything about the file. */
function isOfTheMachine(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  const { code, cause } = error as Error & { code?: unknown }
  return /^SQLITE_(FULL|IOERR|NOMEM|BUSY|READONLY|CANTOPEN)/.test(String(code)) || isOfTheMachine(cause)
}

function openFile(): Connection {
  try {
    mkdirSync(getDbDir(), { recursive: true, mode: 0o700 })
    return openEncryptedDatabase(getDbPath(), getDatabaseKeyHex())
  } catch (error) {
    log.error('Failed to open encrypted database', describe(error))
    throw error
  }
}

function migrate(connection: Connection) {
  const applied = runMigrations(connection, MIGRATIONS, { logger: log })
  if (applied.length > 0) log.info('Applied migrations', { count: applied.length, tags: applied.map(({ tag }) => tag) })
  else log.debug('No pending migrations')
  createAdditions(connection)
}

const ADDITIONS = { indexes: SPEED_INDEXES, 'sync memory': SYNC_STATE_TABLES, 'local tables': LOCAL_TABLES }

/** A journal without them is slow, and does not sync, but it is whole: no reason to restore another over it. */
function createAdditions(connection: Connection) {
  for (const [what, statements] of Object.entries(ADDITIONS)) {
    try {
      connection.transaction(() => statements.forEach((statement) => void connection.exec(statement)))()
    } catch (error) {
      log.warn(`Failed to create ${what}`, describe(error))
    }
  }
}

function describe(error: unknown) {
  if (!(error instanceof Error)) return { error: String(error) }
  return error.cause instanceof Error ? { error: error.message, cause: error.cause.message } : { error: error.message }
}
