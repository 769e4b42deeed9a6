// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { collapseLineBreaks } from '#shared/settings.ts'
import { installFakeBackend } from '../testing/fake-backend.ts'
import { type FakeAnswers, installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { OnboardingFlow } from './onboarding-flow.tsx'

beforeEach(() => {
  localStorage.clear()
  installFakeBackend()
  vi.spyOn(console, 'error').mockReturnValue()
})

/** Opens the onboarding at a step. Like the real main process, the fake one stores each new step. */
function openOnboardingAt(step: string | null, answers: FakeAnswers = {}) {
  const bridge = installFakeBridge({
    'onboarding:get-step': () => step,
    'onboarding:get-user-info': () => ({ user_id: 'ada', email: 'ada@example.com' }),
    'onboarding:update-step': (next) => {
      step = next
      return { success: true }
    },
    ...answers,
  })
  return { bridge, screen: renderScreen(<OnboardingFlow />) }
}

test('continues a setup that has failed halfway, with the same password', async () => {
  let isDiskFull = true
  const { bridge, screen } = openOnboardingAt('ENCRYPTION_SETUP', {
    'db:init': () =>
      isDiskFull
        ? { success: false, reason: 'database_open_failed', error: 'The disk is full.', recoveryStarted: false }
        : { success: true, restored: false },
  })
  await screen.type('Encryption password', 'long enough')
  await screen.type('Confirm encryption password', 'long enough')
  await screen.press('Continue', 2)
  await screen.waitForText('The disk is full.')
  isDiskFull = false
  await screen.press('Continue')
  await screen.waitForText('Create a recovery key')
  expect(bridge.callsOf('crypto:setup')).toHaveLength(2)
})

test('asks for the password after a restart, and replaces a phrase that may not have been saved', async () => {
  let isOpen = false
  const { bridge, screen } = openOnboardingAt('RECOVERY_KEY_SETUP', {
    'db:isInitialized': () => isOpen,
    'db:init': () => {
      isOpen = true
      return { success: true, restored: false }
    },
    'crypto:regenerateRecoveryKey': () => ({ success: true, recoveryKey: 'orchard lantern velvet' }),
  })
  await screen.type('Encryption password', 'long enough')
  await screen.press('Unlock journal')
  await screen.waitForText('If you create a new one, the old one will stop working immediately.')
  await screen.press('Create recovery key')
  await screen.waitForText('Save your recovery key')
  expect(bridge.callsOf('crypto:regenerateRecoveryKey')).toHaveLength(1)
})

test('warns the user before replacing a recovery phrase that another device has created in the meantime', async () => {
  let isKnown = false
  const { bridge, screen } = openOnboardingAt('RECOVERY_KEY_SETUP', {
    'crypto:hasRecoveryKey': () => isKnown,
    'crypto:generateRecoveryKey': () => {
      isKnown = true
      return { success: false, error: 'This account already has a recovery key.' }
    },
  })
  await screen.press('Create recovery key')
  await screen.waitForText('If you create a new one, the old one will stop working immediately.')
  expect(bridge.callsOf('crypto:regenerateRecoveryKey')).toEqual([])
})

test('continues without a name and without a session, and reports if the journal can not be opened', async () => {
  const { bridge, screen } = openOnboardingAt('DISPLAY_NAME_SETUP', {
    'onboarding:complete': () => ({ success: false, error: 'The disk is full.' }),
  })
  await screen.type('Name or nickname (optional)', '   ')
  await screen.press('Continue')
  await screen.press('Yes, send me updates')
  await screen.press('Start writing')
  await screen.waitForText('Could not open your journal. Please try again.')
  expect(screen.router.history.location.pathname).toBe('/journal')
  expect(bridge.callsOf('db:settings:update')).toEqual([])
})

test('removes line breaks from a pasted name', () => {
  expect(collapseLineBreaks(' Ada\r\n\nLovelace\n')).toBe('Ada Lovelace')
})

test.each<[string, string, FakeAnswers, string]>([
  [
    'has signed in with the wrong account',
    'ENCRYPTION_SETUP',
    { 'user-cache:exists': () => false },
    'No local changes are waiting',
  ],
  [
    'has forgotten the password after a restart',
    'RECOVERY_KEY_SETUP',
    {
      'db:isInitialized': () => false,
      'sync:countUnsynced': () => ({ success: false, error: 'The journal is locked' }),
    },
    'Because the journal is locked',
  ],
])('lets a user sign out who %s', async (_case, step, answers, warning) => {
  const { bridge, screen } = openOnboardingAt(step, answers)
  await screen.press('Sign out')
  await screen.waitForText(warning)
  const [confirm] = [...document.querySelectorAll<HTMLButtonElement>('[role=alertdialog] button')].slice(-1)
  confirm?.click()
  await vi.waitFor(() => expect(bridge.callsOf('app-state:clear-all-data')).toHaveLength(1))
})

test('asks the user to restart if no step is stored', async () => {
  await openOnboardingAt(null).screen.waitForText('Please restart Orvale and try again.')
})
