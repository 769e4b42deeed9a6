// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { AutoUnlockResult } from '#shared/bridge/crypto.ts'
import { useAppStore } from '../state/app-store.ts'
import { fakeUserId, installFakeBackend } from '../testing/fake-backend.ts'
import { appStateSnapshot, FAKE_USER, type FakeAnswers, installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { LockedScreen } from './locked-screen.tsx'
import { ReauthDialog } from './reauth-dialog.tsx'
import { getBackendClient } from './session/backend-client.ts'

vi.mock('../ui/grainient/grainient.tsx', () => ({ Grainient: () => null }))

const failWith = (error: string) => () => ({ success: false, error }) as const
const failToOpenDatabase = (recoveryStarted: boolean): FakeAnswers => ({
  'crypto:autoUnlock': () => ({ success: true, tried: true }),
  'db:init': () => ({ success: false, reason: 'recovery_pull_failed', error: 'The disk is full.', recoveryStarted }),
})

function openLockScreen(answers: FakeAnswers = {}, isBackendAvailable = true, screen = <LockedScreen />) {
  const bridge = installFakeBridge(answers)
  const snapshot = appStateSnapshot('APP_LOCKED')
  useAppStore
    .getState()
    .updateFromMainProcess({ ...snapshot, capabilities: { ...snapshot.capabilities, canUseAuth: isBackendAvailable } })
  return { bridge, screen: renderScreen(screen) }
}

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  installFakeBackend()
  await getBackendClient().signInWithPassword({ email: FAKE_USER.email, password: 'right password' })
})

const failAutoUnlock = (reason: AutoUnlockResult['reason']): FakeAnswers => ({
  'crypto:autoUnlock': () => ({ success: false, tried: true, reason }) as AutoUnlockResult,
})

test.each<[string, FakeAnswers, string | null]>([
  ['always asks for the password', failAutoUnlock('prompt_required'), null],
  ['remembers an outdated password', failAutoUnlock('password_rejected'), 'Your saved password no longer works.'],
  [
    'can not read the remembered password',
    failAutoUnlock('provider_unavailable'),
    "Auto-unlock couldn't run on this device.",
  ],
  [
    'can not restore the journal',
    failToOpenDatabase(true),
    'Your journal could not be restored completely, so it remains locked. The disk is full.',
  ],
  [
    'can not open the journal',
    failToOpenDatabase(false),
    'Your journal could not be opened. Your local data was left unchanged. The disk is full.',
  ],
])('asks for the password on a device that %s', async (_case, answers, message) => {
  const { screen } = openLockScreen(answers)
  await screen.waitForText('Welcome back')
  if (message) await screen.waitForText(message)
  else expect(document.querySelector('[role=alert]')).toBeNull()
})

test('tries a password only once if the button is pressed twice, and reports a wrong password', async () => {
  const { bridge, screen } = openLockScreen({ 'crypto:unlock': failWith('Incorrect password') })
  await screen.type('Encryption password', 'wrong')
  await screen.press('Unlock journal', 2)
  await screen.waitForText('Incorrect password')
  expect(bridge.callsOf('crypto:unlock')).toEqual([[{ password: 'wrong', refreshFromRemote: true }]])
  expect(bridge.callsOf('db:init')).toEqual([])
})

test('offers a recovery phrase from another device after a wrong password', async () => {
  let hasPhrase = false
  const { screen } = openLockScreen({
    'crypto:hasRecoveryKey': () => hasPhrase,
    'crypto:unlock': () => {
      hasPhrase = true // unlocking downloads the newest keys
      return { success: false, error: 'Incorrect password' }
    },
  })
  await screen.waitForText('Without a recovery key, a lost encryption password cannot be recovered.')
  await screen.type('Encryption password', 'forgotten')
  await screen.press('Unlock journal')
  await screen.press('Use your recovery key')
  await screen.waitForText('Recover your journal')
})

test('downloads the keys at the first unlock on a device, which needs the backend', async () => {
  let hasKeys = false
  const answers: FakeAnswers = {
    'user-cache:exists': () => hasKeys,
    'crypto:unlock': () => (hasKeys ? { success: true } : { success: false, error: 'No local encryption keys.' }),
    'crypto:restoreCacheFromRemote': () => {
      hasKeys = true
      return { success: true }
    },
  }
  const offline = openLockScreen(answers, false)
  await offline.screen.type('Encryption password', 'right')
  await offline.screen.press('Unlock journal')
  await offline.screen.waitForText('A connection to Orvale services is required for first-time unlock on this device.')
  expect(offline.bridge.callsOf('crypto:restoreCacheFromRemote')).toEqual([])

  const online = openLockScreen(answers)
  await online.screen.type('Encryption password', 'right')
  await online.screen.press('Unlock journal')
  await vi.waitFor(() => expect(online.bridge.callsOf('db:init')).toHaveLength(1))
  expect(online.bridge.callsOf('crypto:restoreCacheFromRemote')).toEqual([
    [{ userId: FAKE_USER.id, email: FAKE_USER.email }],
  ])
})

test('accepts only 24 words as a recovery phrase, and keeps the typed text if the phrase is wrong', async () => {
  const { bridge, screen } = openLockScreen({ 'crypto:resetPasswordWithRecoveryKey': failWith('Invalid recovery key') })
  const words = Array<string>(24).fill('Lantern')
  await screen.press('Use your recovery key')
  await screen.type('Recovery key', words.slice(1).join(' '))
  await screen.press('Continue')
  await screen.waitForText('Your recovery key must contain all 24 words.')

  const phrase = words.map((word, index) => `${index + 1}.\n${word}\n`).join('') // numbered as on the screen
  await screen.type('Recovery key', phrase)
  await screen.press('Continue')
  await screen.type('New password', 'new password')
  await screen.type('Confirm new password', 'new password')
  await screen.press('Reset password and unlock')
  await screen.waitForText('Invalid recovery key')
  expect((await screen.field('Recovery key')).value).toBe(phrase)
  expect(bridge.callsOf('crypto:resetPasswordWithRecoveryKey')).toEqual([
    [{ recoveryKey: phrase, newPassword: 'new password' }],
  ])
})

test('lets a user sign in again to recover a forgotten password, and keeps the journal', async () => {
  await getBackendClient().signOut({ scope: 'local' })
  const screens = (
    <>
      <LockedScreen />
      <ReauthDialog />
    </>
  )
  const { bridge, screen } = openLockScreen({ 'crypto:unlock': failWith('Incorrect password') }, true, screens)
  useAppStore.setState({ user: { ...FAKE_USER, id: fakeUserId(FAKE_USER.email) } })
  await screen.type('Encryption password', 'forgotten')
  await screen.press('Unlock journal')
  await screen.waitForText('Your session has expired, so a password that was changed on another device')
  await screen.press('Use your recovery key')
  await screen.press('Sign in again')
  await screen.waitForText(`Signing in as ${FAKE_USER.email}`)
  // The user may choose another account when signing in with Google.
  await getBackendClient().signInWithPassword({ email: 'eve@example.com', password: 'right password' })
  await screen.waitForText('This account does not match the journal on this device.')
  await screen.type('Password', 'right password')
  await screen.press('Sign in')
  await vi.waitFor(() => screen.expectNoText('Your session has expired'))
  await screen.waitForText('Recover your journal')
  expect(bridge.callsOf('app-state:clear-all-data')).toEqual([])
})

test.each<[string, FakeAnswers, string]>([
  [
    'which changes would be lost',
    { 'sync:countUnsynced': () => ({ success: true, counts: { entries: 2, settings: 1 } as never }) },
    '2 journal entries1 other local change',
  ],
  [
    'that nothing would be lost',
    { 'sync:countUnsynced': () => ({ success: true, counts: { entries: 0 } as never }) },
    'No local changes are waiting to sync.',
  ],
  [
    'that this is unknown',
    { 'sync:countUnsynced': failWith('closed') },
    'could not verify whether everything has synced',
  ],
])('says before signing out %s', async (_case, answers, text) => {
  const { bridge, screen } = openLockScreen(answers)
  await screen.press('Sign out')
  await screen.waitForText(text)
  expect(bridge.callsOf('app-state:clear-all-data')).toEqual([])
})
