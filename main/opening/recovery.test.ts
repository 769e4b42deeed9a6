import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { LOCAL_TABLES } from '#db/migrations/local-tables.ts'
import { moveIntoTestHome, TEST_USER_ID, testDatabaseKeyHex } from '#dev/test-user.ts'
import type { SyncResult } from '#services/sync/worker-messages.ts'
import { clearAllAppData } from '../caches/user-cache.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { closeDatabase, getDatabase, initDatabase, isDatabaseInitialized, isDatabaseOpen } from '../db/connection.ts'
import { runMigrations } from '../db/migrate.ts'
import { openEncryptedDatabase } from '../db/open-encrypted-database.ts'
import { readOwnWords } from '../db-ops/own-words.ts'
import { readUnsentMessage } from '../db-ops/unsent-messages.ts'
import { getAttachmentsDir, getDatabaseRecoveryMarkerPath, getDbDir, getDbPath } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { prepareDatabaseForUnlock } from './recovery.ts'
import { writeDatabaseRecoveryMarker } from './recovery-marker.ts'

/** What the mocks below return. */
const mocked = vi.hoisted(() => ({
  isDiskFull: false,
  syncManager: null as null | { hasActiveSyncWorker: () => boolean; restoreBeforeUnlock: () => Promise<SyncResult> },
  preflight: async () => {},
}))
vi.mock('../sync/sync-manager.ts', () => ({ getSyncManager: () => mocked.syncManager }))
vi.mock('#services/sync/preflight.ts', () => ({ preflightPullSchema: () => mocked.preflight() }))
vi.mock('../db/open-encrypted-database.ts', async (original) => {
  const { openEncryptedDatabase } = await original<typeof import('../db/open-encrypted-database.ts')>()
  return {
    openEncryptedDatabase: (path: string, key: string) => {
      const connection = openEncryptedDatabase(path, key)
      if (mocked.isDiskFull) connection.pragma('max_page_count = 1') // now SQLite can't make the file larger
      return connection
    },
  }
})

let leaveHome: () => void

beforeEach(() => {
  leaveHome = moveIntoTestHome()
  mocked.syncManager = null
  mocked.isDiskFull = false
  mocked.preflight = async () => {}
})

afterEach(() => {
  closeDatabase()
  getSessionTokenService().clear()
  leaveHome()
})

const prepare = () => prepareDatabaseForUnlock(TEST_USER_ID)

function openJournalOfVersion(version: number) {
  mkdirSync(getDbDir(), { recursive: true })
  const journal = openEncryptedDatabase(getDbPath(), testDatabaseKeyHex())
  runMigrations(journal, MIGRATIONS.slice(0, version))
  return journal
}

/** Creates a journal with schema version 18, whose next migration fails. */
function createUnmigratableJournal({ hasUnsyncedEntry = false, hasLocalTexts = false } = {}) {
  mkdirSync(getAttachmentsDir(), { recursive: true })
  writeFileSync(join(getAttachmentsDir(), 'image.ovat'), 'bytes')
  const journal = openJournalOfVersion(18)
  journal.exec(`
    drop trigger trg_settings_change_logs_au;
    insert into entries (id, entry_date, updated_at, sync_status)
      values ('day', '2024-01-01', '2024', '${hasUnsyncedEntry ? 'dirty' : 'synced'}')`)
  if (hasLocalTexts) {
    for (const table of LOCAL_TABLES) journal.exec(table)
    journal.exec(`
      insert into chats (id, model, updated_at, sync_status) values ('chat', 'model', '2024', 'synced');
      insert into own_words values ('Ada'); insert into unsent_messages values ('chat', 'Not sent yet');
      insert into unsent_questions values ('2024-01-01', 'tab', 'Why')`)
  }
  journal.close()
}

function signIn() {
  const claims = Buffer.from(JSON.stringify({ sub: TEST_USER_ID, exp: Date.now() / 1000 + 3600 })).toString('base64url')
  getSessionTokenService().setSession(`header.${claims}.signature`)
}

/** Provides a sync manager that pulls one entry and then returns the given result. */
function mockSyncManager(result: SyncResult, isWorkerActive = false) {
  mocked.syncManager = {
    hasActiveSyncWorker: () => isWorkerActive,
    restoreBeforeUnlock: vi.fn(async () => {
      expect([isDatabaseOpen(), isDatabaseInitialized()]).toEqual([true, false])
      getDatabase().exec("insert into entries (id, entry_date, updated_at) values ('pulled', '2024-01-01', '2024')")
      return result
    }),
  }
}

const PULL_SUCCEEDED = { success: true, outcome: 'success' } as const
const getEntryIds = () => getDatabase().prepare('select id from entries').pluck().all()

test('creates a journal once if it is requested twice, and rejects another user in the meantime', async () => {
  const [firstResult, secondResult, otherUsersResult] = await Promise.all([
    prepare(),
    prepare(),
    prepareDatabaseForUnlock('other user'),
  ])
  expect(firstResult).toEqual({ success: true, restored: false })
  expect(secondResult).toBe(firstResult)
  expect(otherUsersResult).toMatchObject({ reason: 'recovery_user_mismatch', recoveryStarted: false })
  expect(await prepare()).toEqual({ success: true, restored: false })
})

test.each([
  ['there is no sync manager', () => {}, 'recovery_sync_active'],
  ['a sync worker is running', () => mockSyncManager(PULL_SUCCEEDED, true), 'recovery_sync_active'],
  ['it has unsynced changes', () => mockSyncManager(PULL_SUCCEEDED), 'migration_failed_with_unsynced_data'],
])('keeps a journal whose migration fails if %s', async (_case, arrange, reason) => {
  createUnmigratableJournal({ hasUnsyncedEntry: true })
  signIn()
  arrange()
  expect(await prepare()).toMatchObject({ success: false, reason, recoveryStarted: false })
  expect(getEntryIds()).toEqual(['day'])
  expect(existsSync(getDatabaseRecoveryMarkerPath())).toBe(false)
  // The journal is unchanged, so the second attempt gives the same result.
  expect(await prepare()).toMatchObject({ reason })
})

test.each([
  ['nobody is signed in', () => {}, 'recovery_auth_unavailable'],
  [
    'the backend can not be reached',
    () => {
      signIn()
      mocked.preflight = () => Promise.reject(new Error('Full-resync preflight failed for entries: offline'))
    },
    'recovery_preflight_failed',
  ],
  [
    'the journal is locked during the request to the backend',
    () => {
      signIn()
      mocked.preflight = async () => clearDEK()
    },
    'database_open_failed',
  ],
  [
    'the user signs out during the request to the backend',
    () => {
      signIn()
      mocked.preflight = async () => clearAllAppData()
    },
    'recovery_user_mismatch',
  ],
])('keeps a synced journal whose migration fails if %s', async (_case, arrange, reason) => {
  createUnmigratableJournal()
  mockSyncManager(PULL_SUCCEEDED)
  arrange()
  expect(await prepare()).toMatchObject({ success: false, reason, recoveryStarted: false })
  expect(getEntryIds()).toEqual(['day'])
  expect(existsSync(getDatabaseRecoveryMarkerPath()), 'a marker would lock out the next user').toBe(false)
})

test('keeps a journal if its migration fails because the disk is full', async () => {
  const journal = openJournalOfVersion(18)
  journal.exec(
    "insert into entries (id, entry_date, updated_at, sync_status) values ('day', '2024-01-01', '2024', 'synced')",
  )
  journal.close()
  signIn()
  mockSyncManager(PULL_SUCCEEDED)
  mocked.isDiskFull = true
  expect(await prepare()).toMatchObject({ reason: 'database_open_failed', recoveryStarted: false })
  mocked.isDiskFull = false
  expect(await prepare()).toEqual({ success: true, restored: false })
  expect(getEntryIds()).toEqual(['day'])
})

test.each([
  ['whose migration fails', () => {}],
  ['that an interrupted restore has not deleted', () => void writeDatabaseRecoveryMarker(TEST_USER_ID)],
])('restores a synced journal %s from the backend, even if the first attempt fails', async (_case, arrange) => {
  createUnmigratableJournal({ hasLocalTexts: true })
  arrange()
  signIn()
  mockSyncManager({ success: false, outcome: 'partial' })
  expect(await prepare()).toEqual({
    success: false,
    reason: 'recovery_pull_failed',
    error: 'Remote restoration did not complete for every table',
    recoveryStarted: true,
  })
  expect(JSON.parse(readFileSync(getDatabaseRecoveryMarkerPath(), 'utf8'))).toMatchObject({ userId: TEST_USER_ID })
  closeDatabase() // as if the program were closed

  mockSyncManager(PULL_SUCCEEDED)
  expect(await prepare()).toEqual({ success: true, restored: true })
  expect(getEntryIds()).toEqual(['pulled'])
  expect([readOwnWords(), readUnsentMessage('chat')]).toEqual([['Ada'], 'Not sent yet'])
  expect(getDatabase().prepare('select text from unsent_questions').pluck().all()).toEqual(['Why'])
  expect([existsSync(getDatabaseRecoveryMarkerPath()), existsSync(getAttachmentsDir())]).toEqual([false, false])
})

test.each([
  ['of another user', { version: 1, userId: 'other user', createdAt: '2026-01-01' }, 'recovery_user_mismatch'],
  ['in a newer format', { version: 2, userId: TEST_USER_ID, createdAt: '2026-01-01' }, 'recovery_marker_invalid'],
  ['with an invalid date', { version: 1, userId: TEST_USER_ID, createdAt: 'soon' }, 'recovery_marker_invalid'],
])('changes nothing if there is a recovery marker %s', async (_case, marker, reason) => {
  createUnmigratableJournal()
  signIn()
  mockSyncManager(PULL_SUCCEEDED)
  writeFileSync(getDatabaseRecoveryMarkerPath(), JSON.stringify(marker))
  expect(await prepare()).toMatchObject({ reason, recoveryStarted: true })
  expect([existsSync(getDbPath()), existsSync(getDatabaseRecoveryMarkerPath())]).toEqual([true, true])
})

test('does not open or delete a journal of a newer version of the program', async () => {
  initDatabase()
  getDatabase().pragma('user_version = 38')
  closeDatabase()
  signIn()
  mockSyncManager(PULL_SUCCEEDED)
  expect(await prepare()).toEqual({
    success: false,
    reason: 'database_open_failed',
    error: 'Local database schema version 38 is newer than this app supports (37).',
    recoveryStarted: false,
  })
  expect([isDatabaseOpen(), existsSync(getDbPath())]).toEqual([false, true])
})

test('deletes nothing while the journal is locked, even if a restore was interrupted', async () => {
  createUnmigratableJournal()
  await prepare()
  signIn()
  mockSyncManager(PULL_SUCCEEDED)
  clearDEK()
  expect(await prepare()).toMatchObject({ reason: 'database_open_failed', recoveryStarted: false })
  writeFileSync(
    getDatabaseRecoveryMarkerPath(),
    JSON.stringify({ version: 1, userId: TEST_USER_ID, createdAt: '2026-01-01' }),
  )
  expect(await prepare()).toMatchObject({ reason: 'database_open_failed', recoveryStarted: true })
  expect(existsSync(getDbDir())).toBe(true)
})
