import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import sodium from 'sodium-native'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Backend, startBackend } from '#dev/backend/server.ts'
import { DEFAULT_SWITCHES } from '#dev/backend/switches.ts'
import { signUp as signUpAt, type TestAccount } from '#dev/test-account.ts'
import { fromBase64, toBase64 } from '#services/crypto/encoding.ts'
import { deriveKEK } from '#services/crypto/keys.ts'
import { randomBytes } from '#services/crypto/sodium.ts'
import { configureLogger } from '#services/logging/logger.ts'
import type { RequestChannel, Requests } from '#shared/bridge/contract.ts'
import type { SessionRefreshRequest } from '#shared/bridge/session.ts'
import { NO_CONNECTION_MESSAGE } from '#shared/no-connection.ts'
import { setHasValidSession, setServiceStatus } from '../app-state/app-state.ts'
import { clearAllAppData, loadUserCache } from '../caches/user-cache.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerCryptoHandlers } from '../ipc-handlers/crypto.ts'
import { getAppDataPath, getRememberedCredentialPath, getUserCachePath } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { deleteReplacedKeys } from './key-material.ts'
import { clearDEK, getDEK, getDEKHex, isUnlocked } from './unlocked-key.ts'

// These tests send the same requests as the window, and use the real local backend. Each device has its own home
// folder. A restart of the program only removes the key from memory.

let backend: Backend
/** `unlocked` resolves when the user has allowed the program to use the operating system's credential store. */
const credentialStore = { isAvailable: true, unlocked: Promise.resolve() }

vi.mock('#config/environment.ts', async (original) => ({
  ...(await original<typeof import('#config/environment.ts')>()),
  getSupabaseConfig: () => ({ url: backend.url, publishableKey: backend.publishableKey }),
}))

vi.mock('#shell/credentials.ts', () => ({
  isEncryptionAvailable: async () => credentialStore.isAvailable,
  encryptText: async (text: string) => {
    await credentialStore.unlocked
    return Buffer.from(text).map((byte) => byte ^ 0x55)
  },
  decryptText: async (bytes: Buffer) => {
    await credentialStore.unlocked
    return Buffer.from(bytes.map((byte) => byte ^ 0x55)).toString()
  },
}))

// Deriving the key of a password takes half a second, so the tests derive each key only once.
vi.mock('#services/crypto/keys.ts', async (original) => {
  const keys = await original<typeof import('#services/crypto/keys.ts')>()
  const derivedKeys = new Map<string, Promise<Buffer>>()
  return {
    ...keys,
    deriveKEK: async (password: string, salt: Buffer) => {
      const id = password + salt.toString('hex')
      if (!derivedKeys.has(id)) derivedKeys.set(id, keys.deriveKEK(password, salt))
      return Buffer.from((await derivedKeys.get(id)) as Buffer)
    },
  }
})

const PASSWORD = 'eight888'
const homes: string[] = []
let account: TestAccount
let firstRow: Record<string, unknown>

beforeAll(async () => {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  backend = await startBackend({ port: 0 })
  registerCryptoHandlers()
  account = await signUp()
  useNewDevice()
  expect(await setUpKeys(PASSWORD)).toEqual({ success: true })
  firstRow = await getKeyRow()
})

beforeEach(async () => {
  Object.assign(backend.switches, DEFAULT_SWITCHES)
  credentialStore.isAvailable = true
  getSessionTokenService().setSession(account.accessToken)
  await storeKeyRow(firstRow)
  useNewDevice()
})

afterEach(() => clearDEK())

afterAll(async () => {
  for (const home of homes) rmSync(home, { recursive: true, force: true })
  await backend.close()
})

function useNewDevice(): string {
  const home = mkdtempSync(join(tmpdir(), 'orvale-keys-'))
  homes.push(home)
  switchToDevice(home)
  return home
}

/** Continues the test on another device, as if the program had just been started there. */
function switchToDevice(home: string) {
  clearDEK()
  process.env.HOME = process.env.USERPROFILE = home
}

/** Makes it impossible to write the user cache, by creating a folder with the name of its temporary file. */
const blockUserCacheWrites = () => mkdirSync(`${getUserCachePath()}.new`)
const allowUserCacheWrites = () => rmSync(`${getUserCachePath()}.new`, { recursive: true })

const restart = () => clearDEK()
const goOffline = () => Object.assign(backend.switches, { path: '/rest', unreachable: true })
const goOnline = () => Object.assign(backend.switches, DEFAULT_SWITCHES)

async function signUp() {
  const newAccount = await signUpAt(backend)
  getSessionTokenService().setSession(newAccount.accessToken)
  return newAccount
}

const request = <Channel extends RequestChannel>(channel: Channel, ...args: Parameters<Requests[Channel]>) =>
  answerRequest(channel, args, null as never) as Promise<ReturnType<Requests[Channel]>>

const setUpKeys = (password: string, { userId, email } = account) =>
  request('crypto:setup', { userId, email, password })
const restoreKeys = () => request('crypto:restoreCacheFromRemote', { userId: account.userId, email: account.email })
const unlock = (password: string, refreshFromRemote = true) => request('crypto:unlock', { password, refreshFromRemote })
const autoUnlock = () => request('crypto:autoUnlock', {})
const rememberPassword = (password = PASSWORD) =>
  request('crypto:setUnlockMode', { mode: 'remember_on_device', password })

const createExpiredToken = () => {
  const [header, claims = '', signature] = account.accessToken.split('.')
  const expiredClaims = { ...JSON.parse(Buffer.from(claims, 'base64url').toString()), exp: 1 }
  return [header, Buffer.from(JSON.stringify(expiredClaims)).toString('base64url'), signature].join('.')
}

async function getKeyRow(userId = account.userId): Promise<Record<string, unknown>> {
  return (await backend.sql('select * from user_keys where user_id = $1', [userId]))[0] as Record<string, unknown>
}

async function storeKeyRow({ user_id, wrapped_dek, salt, recovery_wrapped_dek }: Record<string, unknown>) {
  await backend.sql(
    `insert into user_keys values ($1, $2, $3, $4) on conflict (user_id)
     do update set wrapped_dek = $2, salt = $3, recovery_wrapped_dek = $4`,
    [user_id, wrapped_dek, salt, recovery_wrapped_dek],
  )
}

const WRONG_PASSWORD = { success: false, error: 'Incorrect password' }
const OK = { success: true }
const NEW_PHRASE = { success: true, recoveryKey: expect.any(String) }

test('stores the encrypted key of a new account on the backend, and no unencrypted key on the disk', async () => {
  expect(firstRow.wrapped_dek).toMatch(/^OV2:[A-Za-z0-9+/]{96}$/)
  expect(firstRow.salt).toMatch(/^[A-Za-z0-9+/]{22}==$/)
  expect(firstRow.recovery_wrapped_dek).toBeNull()

  const other = await signUp()
  expect(await setUpKeys('another password', other)).toEqual(OK)
  expect(isUnlocked()).toBe(true)
  expect(loadUserCache()).toMatchObject({ user_id: other.userId, sync_crypto_version: 2, unlock_mode: 'always_ask' })

  const files = readdirSync(getAppDataPath()).map((name) => readFileSync(join(getAppDataPath(), name), 'latin1'))
  for (const secret of ['another password', getDEKHex(), Buffer.from(getDEKHex(), 'hex').toString('base64')]) {
    expect(files.join('\n')).not.toContain(secret)
  }
})

test('reads keys from a backend that does not support the current format, but stores none on it', async () => {
  const other = await signUp()
  await backend.sql('alter function orvale_sync_format() rename to orvale_sync_format_kept')
  await backend.sql(`create function orvale_sync_format() returns text language sql as $$ select '2' $$`)
  try {
    expect(await setUpKeys(PASSWORD, other)).toEqual({
      success: false,
      error: 'Orvale update is not available on this server yet',
    })
    expect(await getKeyRow(other.userId)).toBeUndefined()
    expect(loadUserCache()).toBeNull()
    getSessionTokenService().setSession(account.accessToken)
    expect(await restoreKeys()).toEqual(OK)
  } finally {
    await backend.sql('drop function orvale_sync_format()')
    await backend.sql('alter function orvale_sync_format_kept() rename to orvale_sync_format')
  }
})

test('completes a setup whose keys are already on the backend, but only with the same password', async () => {
  expect(await setUpKeys('another password')).toEqual({
    success: false,
    error: 'This account already has an encryption password, perhaps chosen on another device. Enter that one.',
  })
  expect([isUnlocked(), loadUserCache()]).toEqual([false, null])
  expect(await setUpKeys(PASSWORD)).toEqual(OK)
  expect(loadUserCache()).toMatchObject({ wrapped_dek: firstRow.wrapped_dek, salt: firstRow.salt })
  expect(loadUserCache()?.sync_crypto_version).toBeUndefined()
  expect(isUnlocked()).toBe(true)
})

test('does not unlock the journal if it was locked while the password was being checked', async () => {
  await restoreKeys()
  const unlocked = unlock(PASSWORD, false)
  await Promise.resolve()
  clearDEK()
  expect(await unlocked).toMatchObject({ success: false })
  expect(isUnlocked()).toBe(false)
})

test('cancels the setup of a new account if the user locks the journal', async () => {
  const other = await signUp()
  const setup = setUpKeys(PASSWORD, other)
  await request('crypto:lock')
  expect(await setup).toEqual({ success: false, error: 'Setup cancelled' })
  expect([isUnlocked(), loadUserCache()]).toEqual([false, null])
  expect(await setUpKeys(PASSWORD, other)).toEqual(OK)
})

test('cancels a password change if the user locks the journal', async () => {
  await restoreKeys()
  await unlock(PASSWORD)
  const { recoveryKey } = (await request('crypto:generateRecoveryKey')) as { recoveryKey: string }
  const row = await getKeyRow()
  for (const changeKeys of [
    () => request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' }),
    () => request('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: 'new password' }),
  ]) {
    const change = changeKeys()
    await request('crypto:lock')
    expect(await change).toMatchObject({ success: false })
    expect([isUnlocked(), await getKeyRow()]).toEqual([false, row])
    await unlock(PASSWORD)
  }
})

test('unlocks the journal on a second device after getting the keys from the backend', async () => {
  expect(await unlock(PASSWORD)).toEqual({
    success: false,
    error: 'No local encryption keys. Sign in while online to unlock on this device.',
  })
  expect(await restoreKeys()).toEqual(OK)
  expect(await unlock('eight889')).toEqual(WRONG_PASSWORD)
  expect(isUnlocked()).toBe(false)
  expect(await unlock(PASSWORD)).toEqual(OK)
  expect(isUnlocked()).toBe(true)

  const other = await signUp()
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)
  expect(await request('crypto:restoreCacheFromRemote', other as never)).toMatchObject({ success: false })
  expect(await request('crypto:restoreCacheFromRemote', { userId: other.userId, email: '' })).toEqual({
    success: false,
    noKeys: true,
  })
})

test('accepts only the new password on other devices, unless they are offline', async () => {
  const first = useNewDevice()
  await restoreKeys()
  const second = useNewDevice()
  await restoreKeys()
  await unlock(PASSWORD)
  const key = getDEKHex()

  expect(await request('crypto:changePassword', { oldPassword: 'eight889', newPassword: 'new password' })).toEqual({
    success: false,
    error: 'Incorrect current password',
  })
  expect(await getKeyRow()).toEqual(firstRow)
  expect(await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  expect(getDEKHex()).toBe(key)
  switchToDevice(second)
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)

  switchToDevice(first)
  goOffline()
  expect(await unlock(PASSWORD)).toEqual(OK)
  goOnline()
  restart()
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)
  expect(await unlock('new password')).toEqual(OK)
  expect(getDEKHex()).toBe(key)
})

test('keeps the previous keys until the new ones from the backend have unlocked the journal', async () => {
  await restoreKeys()
  const { wrapped_dek, salt, recovery_wrapped_dek } = firstRow
  const wrongSalt = toBase64(randomBytes(16))
  await storeKeyRow({ ...firstRow, salt: wrongSalt })
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)
  const firstKeys = { wrapped_dek, salt, recovery_wrapped_dek }
  expect(loadUserCache()).toMatchObject({ salt: wrongSalt, replaced_keys: [firstKeys] })
  await storeKeyRow(firstRow)
  expect(await unlock(PASSWORD)).toEqual(OK)
  blockUserCacheWrites()
  deleteReplacedKeys() // fails without an error, so that the journal can be unlocked
  allowUserCacheWrites()
  deleteReplacedKeys()
  expect(loadUserCache()).toMatchObject(firstKeys)
  expect(loadUserCache()?.replaced_keys).toBeUndefined()
})

test.each([
  ['wrapped_dek', ''],
  ['wrapped_dek', 'OV2:AAAA'],
  ['salt', 'salt'],
  ['recovery_wrapped_dek', 'null'],
])('ignores keys from the backend with an invalid %s', async (column, value) => {
  await restoreKeys()
  await storeKeyRow({ ...firstRow, [column]: value })
  expect(await unlock(PASSWORD)).toEqual(OK)
  const { wrapped_dek, salt, recovery_wrapped_dek } = firstRow
  expect(loadUserCache()).toMatchObject({ wrapped_dek, salt, recovery_wrapped_dek })
})

test('sets new passwords with the recovery phrase', async () => {
  await restoreKeys()
  expect(await request('crypto:generateRecoveryKey')).toEqual({
    success: false,
    error: 'Encryption must be unlocked to generate recovery key',
  })
  expect(await request('crypto:resetPasswordWithRecoveryKey', { recoveryKey: 'any', newPassword: 'any' })).toEqual({
    success: false,
    error: 'No recovery key is set up for this device',
  })
  await unlock(PASSWORD)
  const key = getDEKHex()
  const previousPhrase = await request('crypto:generateRecoveryKey')
  const { success, recoveryKey = '' } = (await request('crypto:regenerateRecoveryKey')) as {
    success: true
    recoveryKey: string
  }
  expect([success, await request('crypto:hasRecoveryKey')]).toEqual([true, true])

  await request('crypto:lock')
  const typedPhrase = recoveryKey.toUpperCase().replace(/( \S+ \S+) /g, '$1\n')
  const reset = (phrase: string, newPassword: string) =>
    request('crypto:resetPasswordWithRecoveryKey', { recoveryKey: phrase, newPassword })
  const invalidPhrase = { success: false, error: 'Invalid recovery key' }
  expect(await reset((previousPhrase as { recoveryKey: string }).recoveryKey, 'second password')).toEqual(invalidPhrase)
  expect(await reset(typedPhrase, 'second password')).toEqual(OK)
  expect([getDEKHex(), loadUserCache()?.require_manual_unlock_next]).toEqual([key, false])

  restart()
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)
  expect(await unlock('second password')).toEqual(OK)
  expect(await reset(recoveryKey, 'third password')).toEqual(OK)

  expect(await request('crypto:revokeRecoveryKey')).toEqual(OK)
  expect([await request('crypto:hasRecoveryKey'), (await getKeyRow()).recovery_wrapped_dek]).toEqual([false, null])
})

test('does not call a password or phrase wrong if only the connection or the session is missing', async () => {
  await restoreKeys()
  await unlock(PASSWORD)
  const { recoveryKey } = (await request('crypto:generateRecoveryKey')) as { recoveryKey: string }
  const change = (oldPassword: string) => request('crypto:changePassword', { oldPassword, newPassword: 'new password' })
  const reset = () => request('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: 'new password' })
  const unreachable = { success: false, error: NO_CONNECTION_MESSAGE }

  goOffline()
  expect(await change(PASSWORD)).toEqual(unreachable)
  // Without a connection, nobody knows whether this is a new password from another device.
  expect(await change('eight889')).toEqual(unreachable)
  expect(await reset()).toEqual(unreachable)
  expect(await request('crypto:regenerateRecoveryKey')).toEqual(unreachable)

  // After an offline start there is no token either, although the user has not signed out.
  getSessionTokenService().clear('signed_out')
  expect([await change(PASSWORD), await reset()]).toEqual([unreachable, unreachable])
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  setHasValidSession(false)
  onTestFinished(() => void setHasValidSession(true))
  const signedOut = { success: false, error: 'Your session has expired. Please sign in again.' }
  expect([await change(PASSWORD), await reset()]).toEqual([signedOut, signedOut])
})

test('requires the new password for the next change if it was changed on another device', async () => {
  const first = useNewDevice()
  await restoreKeys()
  useNewDevice()
  await restoreKeys()
  expect(await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  switchToDevice(first)
  const change = (oldPassword: string) =>
    request('crypto:changePassword', { oldPassword, newPassword: 'third password' })
  expect(await change(PASSWORD)).toEqual({ success: false, error: 'Incorrect current password' })
  expect(await change('new password')).toEqual(OK)
})

test.each([
  [
    'the old one has expired while the computer was asleep',
    () => getSessionTokenService().setSession(createExpiredToken()),
  ],
  ['there has been none since the start', () => getSessionTokenService().clear('signed_out')],
])('gets a new access token before checking a password or phrase if %s', async (_case, loseToken) => {
  await restoreKeys()
  await unlock(PASSWORD)
  const sendNewToken = (_channel: string, refreshRequest: unknown) =>
    void receiveMessage('session:refresh-response', [
      { ...(refreshRequest as SessionRefreshRequest), accessToken: account.accessToken },
    ])
  onTestFinished(registerNoticeWindow({ isDestroyed: false, send: sendNewToken }))
  loseToken()
  const { recoveryKey } = (await request('crypto:generateRecoveryKey')) as { recoveryKey: string }
  loseToken()
  expect(await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  loseToken()
  expect(await request('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: PASSWORD })).toEqual(OK)
})

/** Runs the action when the backend has changed the keys, and before the request for it gets the response. */
function runOnceKeysAreStored(action: () => void) {
  const originalFetch = globalThis.fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const response = await originalFetch(input, init)
    if (init?.method === 'PATCH') action()
    return response
  })
  onTestFinished(() => void vi.mocked(globalThis.fetch).mockRestore())
}

test('returns a new recovery phrase even if the session ends while the backend stores it', async () => {
  await restoreKeys()
  await unlock(PASSWORD)
  runOnceKeysAreStored(() => getSessionTokenService().clear('signed_out'))
  expect(await request('crypto:generateRecoveryKey')).toMatchObject(NEW_PHRASE)
  expect(loadUserCache()).toMatchObject(await getKeyRow())
})

test.each([
  ['the first recovery phrase is created', 'crypto:generateRecoveryKey', NO_CONNECTION_MESSAGE],
  ['a recovery phrase is replaced', 'crypto:regenerateRecoveryKey', 'the old one may no longer work'],
] as const)(
  'returns an error that fits the situation if the connection breaks while %s',
  async (_case, channel, expectedError) => {
    await restoreKeys()
    await unlock(PASSWORD)
    if (channel === 'crypto:regenerateRecoveryKey') await request('crypto:generateRecoveryKey')
    const originalFetch = globalThis.fetch
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
      const response = await originalFetch(input, init)
      if (init?.method === 'PATCH') goOffline()
      return init?.method === 'PATCH' ? Promise.reject(new TypeError('fetch failed')) : response
    })
    onTestFinished(() => void vi.mocked(globalThis.fetch).mockRestore())
    expect(await request(channel)).toMatchObject({ success: false, error: expect.stringContaining(expectedError) })
  },
)

test('accepts a new phrase or password if the backend has stored it and only the response was lost', async () => {
  await restoreKeys()
  await unlock(PASSWORD)
  const originalFetch = globalThis.fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const response = await originalFetch(input, init)
    if (init?.method === 'PATCH') throw new TypeError('fetch failed')
    return response
  })
  onTestFinished(() => void vi.mocked(globalThis.fetch).mockRestore())
  expect(await request('crypto:generateRecoveryKey')).toMatchObject(NEW_PHRASE)
  expect(await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  expect(loadUserCache()).toMatchObject(await getKeyRow())
})

test('returns a new recovery phrase even if the user cache can not be written', async () => {
  await restoreKeys()
  await unlock(PASSWORD)
  blockUserCacheWrites()
  expect(await request('crypto:generateRecoveryKey')).toMatchObject(NEW_PHRASE)
})

test('warns that the old password may not work if a change could only be stored on the backend', async () => {
  await restoreKeys()
  runOnceKeysAreStored(blockUserCacheWrites)
  const change = { oldPassword: PASSWORD, newPassword: 'new password' }
  const error = expect.stringContaining('the old one may no longer work')
  expect(await request('crypto:changePassword', change)).toEqual({ success: false, error })
})

test('accepts only the newest recovery phrase if it was replaced on another device', async () => {
  const firstDevice = useNewDevice()
  await restoreKeys()
  await unlock(PASSWORD)
  const previousPhrase = (await request('crypto:generateRecoveryKey')) as { recoveryKey: string }
  useNewDevice()
  await restoreKeys()
  await unlock(PASSWORD)
  const { recoveryKey } = (await request('crypto:regenerateRecoveryKey')) as { recoveryKey: string }

  switchToDevice(firstDevice)
  const reset = (phrase: string) =>
    request('crypto:resetPasswordWithRecoveryKey', { recoveryKey: phrase, newPassword: 'new password' })
  expect(await reset(previousPhrase.recoveryKey)).toMatchObject({ success: false })
  expect(await reset(recoveryKey)).toEqual(OK)
})

test('does not create a first recovery phrase if another device has just created one', async () => {
  const firstDevice = useNewDevice()
  await restoreKeys()
  await unlock(PASSWORD)
  useNewDevice()
  await restoreKeys()
  await unlock(PASSWORD)
  const { recoveryKey } = (await request('crypto:generateRecoveryKey')) as { recoveryKey: string }

  switchToDevice(firstDevice)
  await unlock(PASSWORD)
  expect(await request('crypto:generateRecoveryKey')).toEqual({
    success: false,
    error: 'This account already has a recovery key, perhaps created on another device.',
  })
  expect(await request('crypto:hasRecoveryKey')).toBe(true)
  expect(await request('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: 'new password' })).toEqual(OK)
})

test('wipes the key when the journal is locked after a password change', async () => {
  await restoreKeys()
  await unlock(PASSWORD)
  const key = getDEK()
  await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })
  await request('crypto:lock')
  expect(key).toEqual(Buffer.alloc(32))
})

test('unlocks the journal with the remembered password, unless the user has locked it', async () => {
  await restoreKeys()
  expect(await autoUnlock()).toMatchObject({ reason: 'prompt_required' })
  expect(await rememberPassword('eight889')).toEqual(WRONG_PASSWORD)
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
  expect(await rememberPassword()).toEqual(OK)
  expect(await autoUnlock()).toEqual({ success: true, tried: true })
  expect(await autoUnlock()).toMatchObject({ reason: 'already_unlocked' })

  await request('crypto:lock')
  expect(await autoUnlock()).toEqual({ success: false, tried: false, reason: 'prompt_required' })
  restart()
  expect(await autoUnlock()).toMatchObject({ reason: 'prompt_required' })
  await unlock(PASSWORD)
  restart()
  expect(await autoUnlock()).toEqual({ success: true, tried: true })

  // A new password is remembered instead of the old one. The user must type it if it was changed on another device.
  await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })
  restart()
  expect(await autoUnlock()).toEqual({ success: true, tried: true })
  await storeKeyRow(firstRow)
  restart()
  expect(await request('crypto:autoUnlock', { refreshFromRemote: true })).toMatchObject({ reason: 'password_rejected' })
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
})

test.each([
  ['a restart', restart],
  ['a lock', () => request('crypto:lock')],
])('remembers a password that was changed on another device and is typed after %s', async (_case, restartOrLock) => {
  await restoreKeys()
  await request('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })
  await rememberPassword('new password')
  await restartOrLock()
  await storeKeyRow(firstRow)
  await request('crypto:autoUnlock', { refreshFromRemote: true })
  expect(await request('crypto:unlock', { password: PASSWORD, refreshFromRemote: true })).toEqual(OK)
  await vi.waitFor(async () => {
    restart()
    expect(await autoUnlock()).toEqual({ success: true, tried: true })
  })
})

test('does not unlock the journal if it was locked while the credential store was asking the user', async () => {
  await restoreKeys()
  await rememberPassword()
  let unlockCredentialStore = () => {}
  credentialStore.unlocked = new Promise((resolve) => {
    unlockCredentialStore = resolve
  })
  const automaticUnlock = autoUnlock()
  await unlock(PASSWORD)
  await request('crypto:lock')
  unlockCredentialStore()
  expect(await automaticUnlock).toMatchObject({ success: false, reason: 'prompt_required' })
  expect(isUnlocked()).toBe(false)
})

test('does not store the password if the user decides against it before the credential store responds', async () => {
  await restoreKeys()
  await rememberPassword()
  rmSync(getRememberedCredentialPath())
  let unlockCredentialStore = () => {}
  credentialStore.unlocked = new Promise((resolve) => {
    unlockCredentialStore = resolve
  })
  await unlock(PASSWORD)
  expect(await request('crypto:setUnlockMode', { mode: 'always_ask' })).toEqual(OK)
  unlockCredentialStore()
  await sleep(50)
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
})

test('remembers no password on a system without a credential store', async () => {
  await restoreKeys()
  await rememberPassword()
  credentialStore.isAvailable = false
  expect(await request('crypto:getUnlockPreferences')).toEqual({
    mode: 'remember_on_device',
    isSupported: { always_ask: true, remember_on_device: false, biometric: false },
    hasRememberedCredential: true,
  })
  expect(await autoUnlock()).toMatchObject({ reason: 'prompt_required' })
  expect(await rememberPassword()).toEqual({
    success: false,
    error: 'OS credential storage is unavailable on this system',
  })
  expect(await request('crypto:setUnlockMode', { mode: 'always_ask' })).toEqual(OK)
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
})

test('stores neither keys nor a password if the user signs out during the request', async () => {
  await restoreKeys()
  const remembered = rememberPassword()
  clearAllAppData()
  expect(await remembered).toMatchObject({ success: false })
  expect(existsSync(getAppDataPath())).toBe(false)

  const restored = restoreKeys()
  getSessionTokenService().clear()
  expect(await restored).toMatchObject({ success: false })
  expect(existsSync(getAppDataPath())).toBe(false)

  getSessionTokenService().setSession(account.accessToken)
  await restoreKeys()
  const unlocked = unlock(PASSWORD)
  clearAllAppData()
  expect(await unlocked).toMatchObject({ success: false })
  expect([isUnlocked(), existsSync(getAppDataPath())]).toEqual([false, false])
})

test('unlocks with a key in the legacy format, and upgrades it unless another device has already done that', async () => {
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  await restoreKeys()
  await unlock(PASSWORD)
  const key = getDEKHex()
  const nonce = randomBytes(24)
  const ciphertext = Buffer.alloc(48)
  const kek = await deriveKEK(PASSWORD, fromBase64(String(firstRow.salt)))
  sodium.crypto_secretbox_easy(ciphertext, Buffer.from(key, 'hex'), nonce, kek)
  const legacyRow = { ...firstRow, wrapped_dek: toBase64(Buffer.concat([nonce, ciphertext])) }

  const firstDevice = useNewDevice()
  await storeKeyRow(legacyRow)
  await restoreKeys()
  useNewDevice()
  await restoreKeys()
  expect(await unlock(PASSWORD)).toEqual(OK)
  const upgradedRow = await getKeyRow()
  expect(upgradedRow).toMatchObject({ salt: firstRow.salt, wrapped_dek: expect.stringMatching(/^OV2:/) })
  expect(loadUserCache()?.wrapped_dek).toBe(upgradedRow.wrapped_dek)

  switchToDevice(firstDevice)
  expect(await unlock(PASSWORD, false)).toEqual(OK)
  expect([getDEKHex(), await getKeyRow(), loadUserCache()?.wrapped_dek]).toEqual([
    key,
    upgradedRow,
    upgradedRow.wrapped_dek,
  ])
})

test('locks and unlocks the journal even if the user cache can not be written', async () => {
  await restoreKeys()
  await request('crypto:lock')
  blockUserCacheWrites()
  expect(await unlock(PASSWORD)).toEqual(OK)
  const key = getDEK()
  await expect(request('crypto:lock')).rejects.toThrow()
  expect([isUnlocked(), key]).toEqual([false, Buffer.alloc(32)])
})

test('can still unlock the journal after the program was killed while storing keys on the backend', async () => {
  const other = await signUp()
  const home = useNewDevice()
  await killDuringRequest('crypto:setup', { userId: other.userId, email: other.email, password: PASSWORD }, other, home)
  expect([loadUserCache(), Boolean(await getKeyRow(other.userId))]).toEqual([null, true])
  expect(await setUpKeys(PASSWORD, other)).toEqual(OK)
  const key = getDEKHex()

  restart()
  await killDuringRequest('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' }, other, home)
  expect(await unlock(PASSWORD, false)).toEqual(OK)
  restart()
  expect(await unlock(PASSWORD)).toEqual(WRONG_PASSWORD)
  expect(await unlock('new password')).toEqual(OK)
  expect(getDEKHex()).toBe(key)
})

/** Sends a request in another process, which is killed when the backend has stored the keys. */
async function killDuringRequest(
  channel: RequestChannel,
  payload: object,
  { accessToken }: typeof account,
  home: string,
) {
  const program = spawn(
    process.execPath,
    [
      '--import',
      'tsx',
      'main/crypto/killed-during-request.test-program.ts',
      backend.url,
      accessToken,
      channel,
      JSON.stringify(payload),
    ],
    { env: { ...process.env, HOME: home, ORVALE_LOCAL_SUPABASE_KEY: backend.publishableKey }, stdio: 'pipe' },
  )
  let output = ''
  program.stdout.on('data', (text) => (output += text))
  program.stderr.on('data', (text) => (output += text))
  const signal = await new Promise((resolve) => program.on('exit', (_code, signal) => resolve(signal)))
  expect(signal, output).toBe('SIGKILL')
}
