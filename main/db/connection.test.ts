import { randomBytes } from 'node:crypto'
import { cpSync, existsSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { TEST_USER_ID } from '#dev/test-user.ts'
import { saveUserCache } from '../caches/user-cache.ts'
import { clearDEK, setDEK } from '../crypto/unlocked-key.ts'
import { getAppDataPath, getDbDir, getDbPath } from '../paths.ts'
import {
  closeDatabase,
  getActiveUserId,
  getCurrentUserId,
  getDatabase,
  initDatabase,
  isDatabaseInitialized,
  isDatabaseOpen,
  lockDatabase,
  markDatabaseReady,
} from './connection.ts'
import { openEncryptedDatabase } from './open-encrypted-database.ts'

useTestJournal()

test('no file in the journal folder contains readable text', () => {
  addRow('entries', { content: 'The lighthouse blinked twice.' })
  const files = readdirSync(getAppDataPath(), { recursive: true, withFileTypes: true }).filter((file) => file.isFile())
  expect(files.map(({ name }) => name)).toEqual(expect.arrayContaining(['app.data', 'app.data-wal', 'user-cache.json']))
  for (const { parentPath, name } of files) {
    const bytes = readFileSync(join(parentPath, name))
    expect(bytes.includes('lighthouse')).toBe(false)
    expect(bytes.includes('SQLite format')).toBe(false)
  }
})

test.runIf(existsSync('/proc/self/fd'))('a large change writes no readable text into temporary files', () => {
  for (let day = 0; day < 50; day++) {
    addRow('entries', { entry_date: `day ${day}`, content: 'The lighthouse blinked twice. '.repeat(1000) })
  }
  const openFiles = () =>
    readdirSync('/proc/self/fd')
      .map((name) => `/proc/self/fd/${name}`)
      .filter(existsSync)
  const change = () => {
    getDatabase().exec("update entries set content = content || '!'")
    // SQLite deletes its temporary files as soon as they are open. They can only be found among the open files of this
    // process.
    for (const file of openFiles().filter((path) => readlinkSync(path).endsWith(' (deleted)'))) {
      expect(readFileSync(file).includes('lighthouse')).toBe(false)
    }
  }
  getDatabase().transaction(() => getDatabase().transaction(change)())()
})

test('a wrong key neither opens nor changes the database', () => {
  addRow('entries', { entry_date: '2026-05-01' })
  closeDatabase()
  const before = readFileSync(getDbPath())

  expect(() => openEncryptedDatabase(getDbPath(), 'ab'.repeat(32))).toThrow('file is not a database')
  setDEK(randomBytes(32))
  expect(() => initDatabase({ preserveConnectionOnMigrationFailure: true })).toThrow('file is not a database')
  expect(isDatabaseOpen()).toBe(false)
  expect(readFileSync(getDbPath()).equals(before)).toBe(true)
})

test('a copy of the journal folder can be restored over the files that a killed program has left', () => {
  const [backup, killed] = ['backup', 'killed'].map((name) => join(getAppDataPath(), name)) as [string, string]
  addRow('entries', { entry_date: '2026-05-01', content: 'Copied' })
  closeDatabase()
  cpSync(getDbDir(), backup, { recursive: true })
  initDatabase()
  for (let day = 0; day < 50; day++) addRow('entries', { entry_date: `day ${day}`, content: 'Later. '.repeat(100) })
  cpSync(getDbDir(), killed, { recursive: true })
  closeDatabase()

  rmSync(getDbDir(), { recursive: true })
  for (const files of [killed, backup]) cpSync(files, getDbDir(), { recursive: true })
  initDatabase()
  expect(getDatabase().pragma('integrity_check', { simple: true })).toBe('ok')
  expect(getDatabase().prepare('select content from entries').pluck().all()).toEqual(['Copied'])
})

test('a running sync cycle can still use a locked journal, but the page can not', () => {
  clearDEK()
  expect([getCurrentUserId(), getActiveUserId()]).toEqual([TEST_USER_ID, null])
  expect(() => initDatabase()).toThrow('Cannot initialize database - encryption not unlocked')
})

test('the page can only use the journal after it was prepared', () => {
  lockDatabase()
  expect([isDatabaseInitialized(), getCurrentUserId()]).toEqual([false, null])
  initDatabase()
  expect([isDatabaseInitialized(), getCurrentUserId(), getActiveUserId()]).toEqual([false, TEST_USER_ID, null])
  markDatabaseReady()
  expect(getActiveUserId()).toBe(TEST_USER_ID)
})

test('the connection is closed when another user opens the journal', () => {
  const connectionOfFirstUser = getDatabase()
  saveUserCache({ user_id: 'another-user', email: '', wrapped_dek: 'unused', salt: 'unused' })
  initDatabase()
  expect(connectionOfFirstUser.open).toBe(false)
  expect([getCurrentUserId(), isDatabaseInitialized()]).toEqual(['another-user', false])
})
