/*
 * Tests the two cache modules against real files in a temporary home folder. The path functions
 * are called inside each test, after `HOME` has been pointed at a new folder, so no test sees the
 * files of another. Damaged files are written directly, past the save functions, and must read as
 * null while they still count as existing. The last test uses a second process to check that an
 * interrupted write can't leave half a file.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getAppDataPath, getOnboardingCachePath, getUserCachePath } from '../paths.ts'
import {
  createOnboardingCache,
  getCurrentOnboardingStep,
  hasOnboardingCache,
  initOnboardingCache,
  updateOnboardingStep,
} from './onboarding-cache.ts'
import {
  clearAllAppData,
  getUnlockMode,
  hasUserCache,
  loadUserCache,
  saveUserCache,
  type UserCache,
  updateUserCache,
} from './user-cache.ts'

/**
 * Holds just the required fields. The key and the salt are distinctive strings, so that a test can
 * search the log output for them.
 */
const cache: UserCache = { user_id: 'u', email: 'u@example.org', wrapped_dek: 'OV2:abc', salt: 'c2FsdA==' }

beforeEach(() => {
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'caches-')))
  for (const method of ['error', 'log'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

function writeFile(path: string, content: string) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
}

test('the user cache is read from its file, and an update keeps all other fields', () => {
  expect([hasUserCache(), updateUserCache({ salt: 'x' }), getUnlockMode()]).toEqual([false, false, 'always_ask'])
  saveUserCache({ ...cache, sync_crypto_version: 2 })
  updateUserCache({ unlock_mode: 'remember_on_device' })
  expect(loadUserCache()).toMatchObject({ ...cache, sync_crypto_version: 2, unlock_mode: 'remember_on_device' })
  // The folder must contain nothing else, so a temporary file left behind by a write would fail
  // here.
  expect(readdirSync(getAppDataPath())).toEqual(['user-cache.json'])
  clearAllAppData()
  expect(hasUserCache()).toBe(false)
})

// The first case ends after 60 characters, within the value of `wrapped_dek`, so parsing throws
// while part of the key is still in the text. `null` and `[1]` parse without an error, and are
// refused by the field check instead.
test.each([
  ['cut off', JSON.stringify(cache).slice(0, 60)],
  ['empty', ''],
  ['null', 'null'],
  ['a list', '[1]'],
  ['missing its key', JSON.stringify({ ...cache, wrapped_dek: '' })],
  ['using a number as the user id', JSON.stringify({ ...cache, user_id: 7 })],
])('a user cache that is %s exists but is not used, and its content is not logged', (_case, content) => {
  writeFile(getUserCachePath(), content)
  expect([hasUserCache(), loadUserCache(), updateUserCache({ salt: 'x' })]).toEqual([true, null, false])
  expect(readFileSync(getUserCachePath(), 'utf8')).toBe(content)
  const logged = vi.mocked(console.error).mock.calls.join()
  expect(logged).toContain('UserCache')
  expect(logged).not.toMatch(/OV2|c2FsdA/)
})

test('unknown values of the unlock settings become the safe defaults', () => {
  // Only the boolean `true` turns the manual unlock on, so the string `'true'` is read as false.
  writeFile(getUserCachePath(), JSON.stringify({ ...cache, unlock_mode: 'never', require_manual_unlock_next: 'true' }))
  expect(loadUserCache()).toMatchObject({ unlock_mode: 'always_ask', require_manual_unlock_next: false })
})

test('starting the onboarding again resets its step, and a damaged file is deleted at the next start', () => {
  expect(updateOnboardingStep('RECOVERY_KEY_SETUP')).toBe(false)
  createOnboardingCache('u', 'u@example.org')
  updateOnboardingStep('RECOVERY_KEY_SETUP')
  expect(getCurrentOnboardingStep()).toBe('RECOVERY_KEY_SETUP')
  createOnboardingCache('u', 'u@example.org')
  expect(getCurrentOnboardingStep()).toBe('ENCRYPTION_SETUP')
  writeFile(getOnboardingCachePath(), '{"step":"RECO')
  expect([hasOnboardingCache(), getCurrentOnboardingStep()]).toEqual([true, null])
  initOnboardingCache()
  expect(hasOnboardingCache()).toBe(false)
})

test('a process that is killed while writing leaves a complete file', async () => {
  const home = mkdtempSync(join(tmpdir(), 'killed-'))
  vi.stubEnv('HOME', home)
  saveUserCache(cache)
  const program = `
    import { writeFileAtomically } from '${join(import.meta.dirname, '../atomic-file.ts')}'
    for (let n = 0; ; n++) writeFileAtomically(process.argv[1], JSON.stringify({ n, text: 'x'.repeat(200_000) }))`
  for (let round = 0; round < 5; round++) {
    const writer = spawn(process.execPath, [
      '--import',
      'tsx',
      '--input-type=module',
      '-e',
      program,
      getUserCachePath(),
    ])
    // Listen before the kill, so that the exit can't be missed.
    const ended = new Promise((resolve) => writer.on('exit', resolve))
    // The cache saved above is shorter than 1000 characters, so a longer text shows that the child
    // has replaced it at least once.
    while (readFileSync(getUserCachePath(), 'utf8').length < 1000) await wait(5)
    // Waits 0, 3, 6, 9 or 12 ms more, so that the kills hit different moments of the write loop.
    await wait(round * 3)
    writer.kill('SIGKILL')
    await ended
    expect(JSON.parse(readFileSync(getUserCachePath(), 'utf8')).text).toHaveLength(200_000)
    // Put the short file back. Otherwise the next round's length check would pass before its child
    // has written anything.
    saveUserCache(cache)
  }
})
