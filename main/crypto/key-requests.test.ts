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
import { forgetReplacedKeys } from './key-material.ts'
import { clearDEK, getDEK, getDEKHex, isUnlocked } from './unlocked-key.ts'

// Asked as a window asks, against the real local backend. A device is a home folder, and a restart forgets the held key.

let backend: Backend
const credentialStore = { works: true, opened: Promise.resolve() }

vi.mock('#config/environment.ts', async (original) => ({
  ...(await original<typeof import('#config/environment.ts')>()),
  getSupabaseConfig: () => ({ url: backend.url, publishableKey: backend.publishableKey }),
}))

vi.mock('#shell/credentials.ts', () => ({
  isEncryptionAvailable: async () => credentialStore.works,
  encryptText: async (text: string) => {
    await credentialStore.opened
    return Buffer.from(text).map((byte) => byte ^ 0x55)
  },
  decryptText: async (bytes: Buffer) => {
    await credentialStore.opened
    return Buffer.from(bytes.map((byte) => byte ^ 0x55)).toString()
  },
}))

// Each password costs half a second to try; the same one with the same salt need not cost it twice.
vi.mock('#services/crypto/keys.ts', async (original) => {
  const keys = await original<typeof import('#services/crypto/keys.ts')>()
  const derived = new Map<string, Promise<Buffer>>()
  return {
    ...keys,
    deriveKEK: async (password: string, salt: Buffer) => {
      const question = password + salt.toString('hex')
      if (!derived.has(question)) derived.set(question, keys.deriveKEK(password, salt))
      return Buffer.from((await derived.get(question)) as Buffer)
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
  expect(await setUp(PASSWORD)).toEqual({ success: true })
  firstRow = await keyRow()
})

beforeEach(async () => {
  Object.assign(backend.switches, DEFAULT_SWITCHES)
  credentialStore.works = true
  getSessionTokenService().setSession(account.accessToken)
  await putKeyRow(firstRow)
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
  moveTo(home)
  return home
}

/** As if the program had been started on that device. */
function moveTo(home: string) {
  clearDEK()
  process.env.HOME = process.env.USERPROFILE = home
}

const restart = () => clearDEK()
const goOffline = () => Object.assign(backend.switches, { path: '/rest', unreachable: true })
const goOnline = () => Object.assign(backend.switches, DEFAULT_SWITCHES)

async function signUp() {
  const newAccount = await signUpAt(backend)
  getSessionTokenService().setSession(newAccount.accessToken)
  return newAccount
}

const ask = <Channel extends RequestChannel>(channel: Channel, ...args: Parameters<Requests[Channel]>) =>
  answerRequest(channel, args, null as never) as Promise<ReturnType<Requests[Channel]>>

const setUp = (password: string, { userId, email } = account) => ask('crypto:setup', { userId, email, password })
const restore = () => ask('crypto:restoreCacheFromRemote', { userId: account.userId, email: account.email })
const unlock = (password: string, refreshFromRemote = true) => ask('crypto:unlock', { password, refreshFromRemote })
const autoUnlock = () => ask('crypto:autoUnlock', {})
const remember = (password = PASSWORD) => ask('crypto:setUnlockMode', { mode: 'remember_on_device', password })

const expiredToken = () => {
  const [head, claims = '', signature] = account.accessToken.split('.')
  const expired = { ...JSON.parse(Buffer.from(claims, 'base64url').toString()), exp: 1 }
  return [head, Buffer.from(JSON.stringify(expired)).toString('base64url'), signature].join('.')
}

async function keyRow(userId = account.userId): Promise<Record<string, unknown>> {
  return (await backend.sql('select * from user_keys where user_id = $1', [userId]))[0] as Record<string, unknown>
}

async function putKeyRow({ user_id, wrapped_dek, salt, recovery_wrapped_dek }: Record<string, unknown>) {
  await backend.sql(
    `insert into user_keys values ($1, $2, $3, $4) on conflict (user_id)
     do update set wrapped_dek = $2, salt = $3, recovery_wrapped_dek = $4`,
    [user_id, wrapped_dek, salt, recovery_wrapped_dek],
  )
}

const WRONG = { success: false, error: 'Incorrect password' }
const OK = { success: true }
const NEW_PHRASE = { success: true, recoveryKey: expect.any(String) }

test('a new account gets a wrapped key on the backend and holds its own', async () => {
  expect(firstRow.wrapped_dek).toMatch(/^OV2:[A-Za-z0-9+/]{96}$/)
  expect(firstRow.salt).toMatch(/^[A-Za-z0-9+/]{22}==$/)
  expect(firstRow.recovery_wrapped_dek).toBeNull()

  const other = await signUp()
  expect(await setUp('another password', other)).toEqual(OK)
  expect(isUnlocked()).toBe(true)
  expect(loadUserCache()).toMatchObject({ user_id: other.userId, sync_crypto_version: 2, unlock_mode: 'always_ask' })

  const written = readdirSync(getAppDataPath()).map((name) => readFileSync(join(getAppDataPath(), name), 'latin1'))
  for (const secret of ['another password', getDEKHex(), Buffer.from(getDEKHex(), 'hex').toString('base64')]) {
    expect(written.join('\n')).not.toContain(secret)
  }
})

test('a backend that does not know the envelopes gets no keys, but still gives them', async () => {
  const other = await signUp()
  await backend.sql('alter function orvale_sync_format() rename to orvale_sync_format_kept')
  await backend.sql(`create function orvale_sync_format() returns text language sql as $$ select '2' $$`)
  try {
    expect(await setUp(PASSWORD, other)).toEqual({
      success: false,
      error: 'Orvale update is not available on this server yet',
    })
    expect(await keyRow(other.userId)).toBeUndefined()
    expect(loadUserCache()).toBeNull()
    getSessionTokenService().setSession(account.accessToken)
    expect(await restore()).toEqual(OK)
  } finally {
    await backend.sql('drop function orvale_sync_format()')
    await backend.sql('alter function orvale_sync_format_kept() rename to orvale_sync_format')
  }
})

test('a setup whose answer was lost goes on with the same password, and with no other', async () => {
  expect(await setUp('another password')).toEqual({
    success: false,
    error: 'This account already has an encryption password, perhaps chosen on another device. Enter that one.',
  })
  expect([isUnlocked(), loadUserCache()]).toEqual([false, null])
  expect(await setUp(PASSWORD)).toEqual(OK)
  expect(loadUserCache()).toMatchObject({ wrapped_dek: firstRow.wrapped_dek, salt: firstRow.salt })
  expect(loadUserCache()?.sync_crypto_version).toBeUndefined()
  expect(isUnlocked()).toBe(true)
})

test('a journal that is locked with its window stays so, though the password was typed just before', async () => {
  await restore()
  const unlocking = unlock(PASSWORD, false)
  await Promise.resolve()
  clearDEK()
  expect(await unlocking).toMatchObject({ success: false })
  expect(isUnlocked()).toBe(false)
})

test('a lock during the setup wins', async () => {
  const other = await signUp()
  const answer = setUp(PASSWORD, other)
  await ask('crypto:lock')
  expect(await answer).toEqual({ success: false, error: 'Setup cancelled' })
  expect([isUnlocked(), loadUserCache()]).toEqual([false, null])
  expect(await setUp(PASSWORD, other)).toEqual(OK)
})

test('a lock while the keys are fetched for a new password wins', async () => {
  await restore()
  await unlock(PASSWORD)
  const { recoveryKey } = (await ask('crypto:generateRecoveryKey')) as { recoveryKey: string }
  const row = await keyRow()
  for (const request of [
    () => ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' }),
    () => ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: 'new password' }),
  ]) {
    const answer = request()
    await ask('crypto:lock')
    expect(await answer).toMatchObject({ success: false })
    expect([isUnlocked(), await keyRow()]).toEqual([false, row])
    await unlock(PASSWORD)
  }
})

test('a second device unlocks with the keys of the account', async () => {
  expect(await unlock(PASSWORD)).toEqual({
    success: false,
    error: 'No local encryption keys. Sign in while online to unlock on this device.',
  })
  expect(await restore()).toEqual(OK)
  expect(await unlock('eight889')).toEqual(WRONG)
  expect(isUnlocked()).toBe(false)
  expect(await unlock(PASSWORD)).toEqual(OK)
  expect(isUnlocked()).toBe(true)

  const other = await signUp()
  expect(await unlock(PASSWORD)).toEqual(WRONG)
  expect(await ask('crypto:restoreCacheFromRemote', other as never)).toMatchObject({ success: false })
  expect(await ask('crypto:restoreCacheFromRemote', { userId: other.userId, email: '' })).toEqual({
    success: false,
    noKeys: true,
  })
})

test('a changed password counts on a device that is online, and not yet on one that is not', async () => {
  const first = useNewDevice()
  await restore()
  const second = useNewDevice()
  await restore()
  await unlock(PASSWORD)
  const key = getDEKHex()

  expect(await ask('crypto:changePassword', { oldPassword: 'eight889', newPassword: 'new password' })).toEqual({
    success: false,
    error: 'Incorrect current password',
  })
  expect(await keyRow()).toEqual(firstRow)
  expect(await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  expect(getDEKHex()).toBe(key)
  moveTo(second)
  expect(await unlock(PASSWORD)).toEqual(WRONG)

  moveTo(first)
  goOffline()
  expect(await unlock(PASSWORD)).toEqual(OK)
  goOnline()
  restart()
  expect(await unlock(PASSWORD)).toEqual(WRONG)
  expect(await unlock('new password')).toEqual(OK)
  expect(getDEKHex()).toBe(key)
})

test('keys that the backend replaces stay on this device until the new ones have opened the journal', async () => {
  await restore()
  const { wrapped_dek, salt, recovery_wrapped_dek } = firstRow
  const wrong = toBase64(randomBytes(16))
  await putKeyRow({ ...firstRow, salt: wrong })
  expect(await unlock(PASSWORD)).toEqual(WRONG)
  expect(await unlock(PASSWORD)).toEqual(WRONG)
  const replaced = { wrapped_dek, salt, recovery_wrapped_dek }
  expect(loadUserCache()).toMatchObject({ salt: wrong, replaced_keys: [replaced] })
  await putKeyRow(firstRow)
  expect(await unlock(PASSWORD)).toEqual(OK)
  mkdirSync(`${getUserCachePath()}.new`)
  forgetReplacedKeys() // not while the disk is full, but the journal opens
  rmSync(`${getUserCachePath()}.new`, { recursive: true })
  forgetReplacedKeys()
  expect(loadUserCache()).toMatchObject(replaced)
  expect(loadUserCache()?.replaced_keys).toBeUndefined()
})

test.each([
  ['wrapped_dek', ''],
  ['wrapped_dek', 'OV2:AAAA'],
  ['salt', 'salt'],
  ['recovery_wrapped_dek', 'null'],
])('a key row with a broken %s does not take the place of the keys on this device', async (column, value) => {
  await restore()
  await putKeyRow({ ...firstRow, [column]: value })
  expect(await unlock(PASSWORD)).toEqual(OK)
  const { wrapped_dek, salt, recovery_wrapped_dek } = firstRow
  expect(loadUserCache()).toMatchObject({ wrapped_dek, salt, recovery_wrapped_dek })
})

test('the recovery phrase replaces a forgotten password, as often as needed', async () => {
  await restore()
  expect(await ask('crypto:generateRecoveryKey')).toEqual({
    success: false,
    error: 'Encryption must be unlocked to generate recovery key',
  })
  expect(await ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey: 'any', newPassword: 'any' })).toEqual({
    success: false,
    error: 'No recovery key is set up for this device',
  })
  await unlock(PASSWORD)
  const key = getDEKHex()
  const earlier = await ask('crypto:generateRecoveryKey')
  const { success, recoveryKey = '' } = (await ask('crypto:regenerateRecoveryKey')) as {
    success: true
    recoveryKey: string
  }
  expect([success, await ask('crypto:hasRecoveryKey')]).toEqual([true, true])

  await ask('crypto:lock')
  const typed = recoveryKey.toUpperCase().replace(/( \S+ \S+) /g, '$1\n')
  const reset = (phrase: string, newPassword: string) =>
    ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey: phrase, newPassword })
  const refused = { success: false, error: 'Invalid recovery key' }
  expect(await reset((earlier as { recoveryKey: string }).recoveryKey, 'second password')).toEqual(refused)
  expect(await reset(typed, 'second password')).toEqual(OK)
  expect([getDEKHex(), loadUserCache()?.require_manual_unlock_next]).toEqual([key, false])

  restart()
  expect(await unlock(PASSWORD)).toEqual(WRONG)
  expect(await unlock('second password')).toEqual(OK)
  expect(await reset(recoveryKey, 'third password')).toEqual(OK)

  expect(await ask('crypto:revokeRecoveryKey')).toEqual(OK)
  expect([await ask('crypto:hasRecoveryKey'), (await keyRow()).recovery_wrapped_dek]).toEqual([false, null])
})

test('without a connection or session nobody hears that the right password or phrase is wrong', async () => {
  await restore()
  await unlock(PASSWORD)
  const { recoveryKey } = (await ask('crypto:generateRecoveryKey')) as { recoveryKey: string }
  const change = (oldPassword: string) => ask('crypto:changePassword', { oldPassword, newPassword: 'new password' })
  const reset = () => ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: 'new password' })
  const unreachable = { success: false, error: NO_CONNECTION_MESSAGE }

  goOffline()
  expect(await change(PASSWORD)).toEqual(unreachable)
  // It may be the new one of another device.
  expect(await change('eight889')).toEqual(unreachable)
  expect(await reset()).toEqual(unreachable)
  expect(await ask('crypto:regenerateRecoveryKey')).toEqual(unreachable)

  // After a start without network there is no token either, though nobody has signed out.
  getSessionTokenService().clear('signed_out')
  expect([await change(PASSWORD), await reset()]).toEqual([unreachable, unreachable])
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  setHasValidSession(false)
  onTestFinished(() => void setHasValidSession(true))
  const signedOut = { success: false, error: 'Your session has expired. Please sign in again.' }
  expect([await change(PASSWORD), await reset()]).toEqual([signedOut, signedOut])
})

test('a password that was changed on another device counts here, where the journal stood open', async () => {
  const first = useNewDevice()
  await restore()
  useNewDevice()
  await restore()
  expect(await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  moveTo(first)
  const change = (oldPassword: string) => ask('crypto:changePassword', { oldPassword, newPassword: 'third password' })
  expect(await change(PASSWORD)).toEqual({ success: false, error: 'Incorrect current password' })
  expect(await change('new password')).toEqual(OK)
})

test.each([
  ['ran out while the computer slept', () => getSessionTokenService().setSession(expiredToken())],
  ['has not come yet since the start', () => getSessionTokenService().clear('signed_out')],
])('a token that %s is fetched before any password or phrase is judged', async (_case, lose) => {
  await restore()
  await unlock(PASSWORD)
  const renew = (_channel: string, request: unknown) =>
    void receiveMessage('session:refresh-response', [
      { ...(request as SessionRefreshRequest), accessToken: account.accessToken },
    ])
  onTestFinished(registerNoticeWindow({ isDestroyed: false, send: renew }))
  lose()
  const { recoveryKey } = (await ask('crypto:generateRecoveryKey')) as { recoveryKey: string }
  lose()
  expect(await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  lose()
  expect(await ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: PASSWORD })).toEqual(OK)
})

test('a new phrase is told though the session ends while the backend stores it', async () => {
  await restore()
  await unlock(PASSWORD)
  const reach = globalThis.fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const answer = await reach(input, init)
    if (init?.method === 'PATCH') getSessionTokenService().clear('signed_out')
    return answer
  })
  onTestFinished(() => void vi.mocked(globalThis.fetch).mockRestore())
  expect(await ask('crypto:generateRecoveryKey')).toMatchObject(NEW_PHRASE)
  expect(loadUserCache()).toMatchObject(await keyRow())
})

test.each([
  ['a first one is made', 'crypto:generateRecoveryKey', NO_CONNECTION_MESSAGE],
  ['it is replaced', 'crypto:regenerateRecoveryKey', 'the old one may no longer work'],
] as const)(
  'only whoever may have lost an old phrase is told so, when the line breaks while %s',
  async (_case, channel, words) => {
    await restore()
    await unlock(PASSWORD)
    if (channel === 'crypto:regenerateRecoveryKey') await ask('crypto:generateRecoveryKey')
    const reach = globalThis.fetch
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
      const answer = await reach(input, init)
      if (init?.method === 'PATCH') goOffline()
      return init?.method === 'PATCH' ? Promise.reject(new TypeError('fetch failed')) : answer
    })
    onTestFinished(() => void vi.mocked(globalThis.fetch).mockRestore())
    expect(await ask(channel)).toMatchObject({ success: false, error: expect.stringContaining(words) })
  },
)

test('a new phrase or password counts when only the answer to it was lost', async () => {
  await restore()
  await unlock(PASSWORD)
  const reach = globalThis.fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const answer = await reach(input, init)
    if (init?.method === 'PATCH') throw new TypeError('fetch failed')
    return answer
  })
  onTestFinished(() => void vi.mocked(globalThis.fetch).mockRestore())
  expect(await ask('crypto:generateRecoveryKey')).toMatchObject(NEW_PHRASE)
  expect(await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })).toEqual(OK)
  expect(loadUserCache()).toMatchObject(await keyRow())
})

test('a new phrase is told even when the device can no longer write', async () => {
  await restore()
  await unlock(PASSWORD)
  mkdirSync(`${getUserCachePath()}.new`)
  expect(await ask('crypto:generateRecoveryKey')).toMatchObject(NEW_PHRASE)
})

test('a phrase that is made on another device counts here at once, and the one before it no more', async () => {
  const behind = useNewDevice()
  await restore()
  await unlock(PASSWORD)
  const earlier = (await ask('crypto:generateRecoveryKey')) as { recoveryKey: string }
  useNewDevice()
  await restore()
  await unlock(PASSWORD)
  const { recoveryKey } = (await ask('crypto:regenerateRecoveryKey')) as { recoveryKey: string }

  moveTo(behind)
  const reset = (phrase: string) =>
    ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey: phrase, newPassword: 'new password' })
  expect(await reset(earlier.recoveryKey)).toMatchObject({ success: false })
  expect(await reset(recoveryKey)).toEqual(OK)
})

test('a first phrase never replaces one that another device has just made', async () => {
  const behind = useNewDevice()
  await restore()
  await unlock(PASSWORD)
  useNewDevice()
  await restore()
  await unlock(PASSWORD)
  const { recoveryKey } = (await ask('crypto:generateRecoveryKey')) as { recoveryKey: string }

  moveTo(behind)
  await unlock(PASSWORD)
  expect(await ask('crypto:generateRecoveryKey')).toEqual({
    success: false,
    error: 'This account already has a recovery key, perhaps created on another device.',
  })
  expect(await ask('crypto:hasRecoveryKey')).toBe(true)
  expect(await ask('crypto:resetPasswordWithRecoveryKey', { recoveryKey, newPassword: 'new password' })).toEqual(OK)
})

test('no second copy of the key outlives the lock', async () => {
  await restore()
  await unlock(PASSWORD)
  const key = getDEK()
  await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })
  await ask('crypto:lock')
  expect(key).toEqual(Buffer.alloc(32))
})

test('a device that remembers the password opens by itself, but never after it was locked', async () => {
  await restore()
  expect(await autoUnlock()).toMatchObject({ reason: 'prompt_required' })
  expect(await remember('eight889')).toEqual(WRONG)
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
  expect(await remember()).toEqual(OK)
  expect(await autoUnlock()).toEqual({ success: true, tried: true })
  expect(await autoUnlock()).toMatchObject({ reason: 'already_unlocked' })

  await ask('crypto:lock')
  expect(await autoUnlock()).toEqual({ success: false, tried: false, reason: 'prompt_required' })
  restart()
  expect(await autoUnlock()).toMatchObject({ reason: 'prompt_required' })
  await unlock(PASSWORD)
  restart()
  expect(await autoUnlock()).toEqual({ success: true, tried: true })

  // The new password takes the place of the old one, and one changed elsewhere is asked for again.
  await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })
  restart()
  expect(await autoUnlock()).toEqual({ success: true, tried: true })
  await putKeyRow(firstRow)
  restart()
  expect(await ask('crypto:autoUnlock', { refreshFromRemote: true })).toMatchObject({ reason: 'password_rejected' })
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
})

test.each([
  ['a start', restart],
  ['a lock', () => ask('crypto:lock')],
])('a password that was changed elsewhere and is typed after %s is remembered again', async (_case, end) => {
  await restore()
  await ask('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' })
  await remember('new password')
  await end()
  await putKeyRow(firstRow)
  await ask('crypto:autoUnlock', { refreshFromRemote: true })
  expect(await ask('crypto:unlock', { password: PASSWORD, refreshFromRemote: true })).toEqual(OK)
  await vi.waitFor(async () => {
    restart()
    expect(await autoUnlock()).toEqual({ success: true, tried: true })
  })
})

test('a credential store that is opened late does not open a journal that was locked since', async () => {
  await restore()
  await remember()
  let open = () => {}
  credentialStore.opened = new Promise((resolve) => {
    open = resolve
  })
  const opening = autoUnlock()
  await unlock(PASSWORD)
  await ask('crypto:lock')
  open()
  expect(await opening).toMatchObject({ success: false, reason: 'prompt_required' })
  expect(isUnlocked()).toBe(false)
})

test('whoever wants to be asked while the credential store is still closed has no password kept', async () => {
  await restore()
  await remember()
  rmSync(getRememberedCredentialPath())
  let open = () => {}
  credentialStore.opened = new Promise((resolve) => {
    open = resolve
  })
  await unlock(PASSWORD)
  expect(await ask('crypto:setUnlockMode', { mode: 'always_ask' })).toEqual(OK)
  open()
  await sleep(50)
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
})

test('without a credential store no password is remembered, and the device says so', async () => {
  await restore()
  await remember()
  credentialStore.works = false
  expect(await ask('crypto:getUnlockPreferences')).toEqual({
    mode: 'remember_on_device',
    isSupported: { always_ask: true, remember_on_device: false, biometric: false },
    hasRememberedCredential: true,
  })
  expect(await autoUnlock()).toMatchObject({ reason: 'prompt_required' })
  expect(await remember()).toEqual({ success: false, error: 'OS credential storage is unavailable on this system' })
  expect(await ask('crypto:setUnlockMode', { mode: 'always_ask' })).toEqual(OK)
  expect(existsSync(getRememberedCredentialPath())).toBe(false)
})

test('a device that was signed out meanwhile keeps neither keys nor password', async () => {
  await restore()
  const remembering = remember()
  clearAllAppData()
  expect(await remembering).toMatchObject({ success: false })
  expect(existsSync(getAppDataPath())).toBe(false)

  const restoring = restore()
  getSessionTokenService().clear()
  expect(await restoring).toMatchObject({ success: false })
  expect(existsSync(getAppDataPath())).toBe(false)

  getSessionTokenService().setSession(account.accessToken)
  await restore()
  const unlocking = unlock(PASSWORD)
  clearAllAppData()
  expect(await unlocking).toMatchObject({ success: false })
  expect([isUnlocked(), existsSync(getAppDataPath())]).toEqual([false, false])
})

test('a key wrapped the old way opens, and is wrapped anew unless another device was first', async () => {
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  await restore()
  await unlock(PASSWORD)
  const key = getDEKHex()
  const nonce = randomBytes(24)
  const box = Buffer.alloc(48)
  const kek = await deriveKEK(PASSWORD, fromBase64(String(firstRow.salt)))
  sodium.crypto_secretbox_easy(box, Buffer.from(key, 'hex'), nonce, kek)
  const legacyRow = { ...firstRow, wrapped_dek: toBase64(Buffer.concat([nonce, box])) }

  const behind = useNewDevice()
  await putKeyRow(legacyRow)
  await restore()
  useNewDevice()
  await restore()
  expect(await unlock(PASSWORD)).toEqual(OK)
  const upgraded = await keyRow()
  expect(upgraded).toMatchObject({ salt: firstRow.salt, wrapped_dek: expect.stringMatching(/^OV2:/) })
  expect(loadUserCache()?.wrapped_dek).toBe(upgraded.wrapped_dek)

  moveTo(behind)
  expect(await unlock(PASSWORD, false)).toEqual(OK)
  expect([getDEKHex(), await keyRow(), loadUserCache()?.wrapped_dek]).toEqual([key, upgraded, upgraded.wrapped_dek])
})

test('a journal is locked and unlocked even when the device can no longer write', async () => {
  await restore()
  await ask('crypto:lock')
  mkdirSync(`${getUserCachePath()}.new`)
  expect(await unlock(PASSWORD)).toEqual(OK)
  const key = getDEK()
  await expect(ask('crypto:lock')).rejects.toThrow()
  expect([isUnlocked(), key]).toEqual([false, Buffer.alloc(32)])
})

test('a program that dies while the key row is written loses nobody their journal', async () => {
  const other = await signUp()
  const home = useNewDevice()
  await dieDuring('crypto:setup', { userId: other.userId, email: other.email, password: PASSWORD }, other, home)
  expect([loadUserCache(), Boolean(await keyRow(other.userId))]).toEqual([null, true])
  expect(await setUp(PASSWORD, other)).toEqual(OK)
  const key = getDEKHex()

  restart()
  await dieDuring('crypto:changePassword', { oldPassword: PASSWORD, newPassword: 'new password' }, other, home)
  expect(await unlock(PASSWORD, false)).toEqual(OK)
  restart()
  expect(await unlock(PASSWORD)).toEqual(WRONG)
  expect(await unlock('new password')).toEqual(OK)
  expect(getDEKHex()).toBe(key)
})

async function dieDuring(channel: RequestChannel, payload: object, { accessToken }: typeof account, home: string) {
  const program = spawn(
    process.execPath,
    [
      '--import',
      'tsx',
      'main/crypto/killed.test-program.ts',
      backend.url,
      accessToken,
      channel,
      JSON.stringify(payload),
    ],
    { env: { ...process.env, HOME: home, ORVALE_LOCAL_SUPABASE_KEY: backend.publishableKey }, stdio: 'pipe' },
  )
  let said = ''
  program.stdout.on('data', (text) => (said += text))
  program.stderr.on('data', (text) => (said += text))
  const signal = await new Promise((resolve) => program.on('exit', (_code, signal) => resolve(signal)))
  expect(signal, said).toBe('SIGKILL')
}
