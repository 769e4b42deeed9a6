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

const outside = vi.hoisted(() => ({
  isDiskFull: false,
  syncManager: null as null | { hasActiveSyncWorker: () => boolean; restoreBeforeUnlock: () => Promise<SyncResult> },
  preflight: async () => {},
}))
vi.mock('../sync/sync-manager.ts', () => ({ getSyncManager: () => outside.syncManager }))
vi.mock('#services/sync/preflight.ts', () => ({ preflightPullSchema: () => outside.preflight() }))
vi.mock('../db/open-encrypted-database.ts', async (original) => {
  const { openEncryptedDatabase } = await original<typeof import('../db/open-encrypted-database.ts')>()
  return {
    openEncryptedDatabase: (path: string, key: string) => {
      const connection = openEncryptedDatabase(path, key)
      if (outside.isDiskFull) connection.pragma('max_page_count = 1') // no more than it has
      return connection
    },
  }
})

let leaveHome: () => void

beforeEach(() => {
  leaveHome = moveIntoTestHome()
  outside.syncManager = null
  outside.isDiskFull = false
  outside.preflight = async () => {}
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

/** A file of version 18 that can't be migrated any further. */
function leaveBrokenJournal({ unsynced = false, typedHere = false } = {}) {
  mkdirSync(getAttachmentsDir(), { recursive: true })
  writeFileSync(join(getAttachmentsDir(), 'image.ovat'), 'bytes')
  const journal = openJournalOfVersion(18)
  journal.exec(`
    drop trigger trg_settings_change_logs_au;
    insert into entries (id, entry_date, updated_at, sync_status)
      values ('day', '2024-01-01', '2024', '${unsynced ? 'dirty' : 'synced'}')`)
  if (typedHere) {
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

function syncManagerThatPulls(answer: SyncResult, active = false) {
  outside.syncManager = {
    hasActiveSyncWorker: () => active,
    restoreBeforeUnlock: vi.fn(async () => {
      expect([isDatabaseOpen(), isDatabaseInitialized()]).toEqual([true, false])
      getDatabase().exec("insert into entries (id, entry_date, updated_at) values ('pulled', '2024-01-01', '2024')")
      return answer
    }),
  }
}

const PULLED = { success: true, outcome: 'success' } as const
const keptEntries = () => getDatabase().prepare('select id from entries').pluck().all()

test('a device without a journal gets one; those who ask meanwhile share the answer, other users are refused', async () => {
  const [first, second, stranger] = await Promise.all([prepare(), prepare(), prepareDatabaseForUnlock('stranger')])
  expect(first).toEqual({ success: true, restored: false })
  expect(second).toBe(first)
  expect(stranger).toMatchObject({ reason: 'recovery_user_mismatch', recoveryStarted: false })
  expect(await prepare()).toEqual({ success: true, restored: false })
})

test.each([
  ['no sync manager could restore it', () => {}, 'recovery_sync_active'],
  ['a sync worker is still busy', () => syncManagerThatPulls(PULLED, true), 'recovery_sync_active'],
  ['it holds unsynced rows', () => syncManagerThatPulls(PULLED), 'migration_failed_with_unsynced_data'],
])('a journal that can’t be migrated is kept when %s', async (_case, arrange, reason) => {
  leaveBrokenJournal({ unsynced: true })
  signIn()
  arrange()
  expect(await prepare()).toMatchObject({ success: false, reason, recoveryStarted: false })
  expect(keptEntries()).toEqual(['day'])
  expect(existsSync(getDatabaseRecoveryMarkerPath())).toBe(false)
  // The next try meets the same file again.
  expect(await prepare()).toMatchObject({ reason })
})

test.each([
  ['nobody is signed in', () => {}, 'recovery_auth_unavailable'],
  [
    'the backend can’t answer',
    () => {
      signIn()
      outside.preflight = () => Promise.reject(new Error('Full-resync preflight failed for entries: offline'))
    },
    'recovery_preflight_failed',
  ],
  [
    'the journal is locked while the backend is asked',
    () => {
      signIn()
      outside.preflight = async () => clearDEK()
    },
    'database_open_failed',
  ],
  [
    'this device is signed out while the backend is asked',
    () => {
      signIn()
      outside.preflight = async () => clearAllAppData()
    },
    'recovery_user_mismatch',
  ],
])('a synced journal that can’t be migrated is kept when %s', async (_case, arrange, reason) => {
  leaveBrokenJournal()
  syncManagerThatPulls(PULLED)
  arrange()
  expect(await prepare()).toMatchObject({ success: false, reason, recoveryStarted: false })
  expect(keptEntries()).toEqual(['day'])
  expect(existsSync(getDatabaseRecoveryMarkerPath()), 'it would keep the next account out').toBe(false)
})

test('a full disk is no reason to replace a journal', async () => {
  const journal = openJournalOfVersion(18)
  journal.exec(
    "insert into entries (id, entry_date, updated_at, sync_status) values ('day', '2024-01-01', '2024', 'synced')",
  )
  journal.close()
  signIn()
  syncManagerThatPulls(PULLED)
  outside.isDiskFull = true
  expect(await prepare()).toMatchObject({ reason: 'database_open_failed', recoveryStarted: false })
  outside.isDiskFull = false
  expect(await prepare()).toEqual({ success: true, restored: false })
  expect(keptEntries()).toEqual(['day'])
})

test.each([
  ['that can’t be migrated', () => {}],
  ['that could not even be deleted', () => void writeDatabaseRecoveryMarker(TEST_USER_ID)],
])('a synced journal %s is pulled anew, however many tries that takes', async (_case, arrange) => {
  leaveBrokenJournal({ typedHere: true })
  arrange()
  signIn()
  syncManagerThatPulls({ success: false, outcome: 'partial' })
  expect(await prepare()).toEqual({
    success: false,
    reason: 'recovery_pull_failed',
    error: 'Remote restoration did not complete for every table',
    recoveryStarted: true,
  })
  expect(JSON.parse(readFileSync(getDatabaseRecoveryMarkerPath(), 'utf8'))).toMatchObject({ userId: TEST_USER_ID })
  closeDatabase() // with the program

  syncManagerThatPulls(PULLED)
  expect(await prepare()).toEqual({ success: true, restored: true })
  expect(keptEntries()).toEqual(['pulled'])
  expect([readOwnWords(), readUnsentMessage('chat')]).toEqual([['Ada'], 'Not sent yet'])
  expect(getDatabase().prepare('select text from unsent_questions').pluck().all()).toEqual(['Why'])
  expect([existsSync(getDatabaseRecoveryMarkerPath()), existsSync(getAttachmentsDir())]).toEqual([false, false])
})

test.each([
  ['of another user', { version: 1, userId: 'stranger', createdAt: '2026-01-01' }, 'recovery_user_mismatch'],
  ['from a later version', { version: 2, userId: TEST_USER_ID, createdAt: '2026-01-01' }, 'recovery_marker_invalid'],
  ['without a date', { version: 1, userId: TEST_USER_ID, createdAt: 'soon' }, 'recovery_marker_invalid'],
])('a recovery marker %s stops everything', async (_case, marker, reason) => {
  leaveBrokenJournal()
  signIn()
  syncManagerThatPulls(PULLED)
  writeFileSync(getDatabaseRecoveryMarkerPath(), JSON.stringify(marker))
  expect(await prepare()).toMatchObject({ reason, recoveryStarted: true })
  expect([existsSync(getDbPath()), existsSync(getDatabaseRecoveryMarkerPath())]).toEqual([true, true])
})

test('a journal of a newer build is closed and left alone', async () => {
  initDatabase()
  getDatabase().pragma('user_version = 38')
  closeDatabase()
  signIn()
  syncManagerThatPulls(PULLED)
  expect(await prepare()).toEqual({
    success: false,
    reason: 'database_open_failed',
    error: 'Local database schema version 38 is newer than this app supports (37).',
    recoveryStarted: false,
  })
  expect([isDatabaseOpen(), existsSync(getDbPath())]).toEqual([false, true])
})

test('without a key nothing is deleted, whatever is open or begun', async () => {
  leaveBrokenJournal()
  await prepare()
  signIn()
  syncManagerThatPulls(PULLED)
  clearDEK()
  expect(await prepare()).toMatchObject({ reason: 'database_open_failed', recoveryStarted: false })
  writeFileSync(
    getDatabaseRecoveryMarkerPath(),
    JSON.stringify({ version: 1, userId: TEST_USER_ID, createdAt: '2026-01-01' }),
  )
  expect(await prepare()).toMatchObject({ reason: 'database_open_failed', recoveryStarted: true })
  expect(existsSync(getDbDir())).toBe(true)
})
