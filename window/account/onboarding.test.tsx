// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { collapseLineBreaks } from '#shared/settings.ts'
import { installFakeBackend } from '../testing/fake-backend.ts'
import { type FakeAnswers, installFakeBridge } from '../testing/fake-bridge.ts'
import { showScreen } from '../testing/show-screen.tsx'
import { OnboardingFlow } from './onboarding-flow.tsx'

beforeEach(() => {
  localStorage.clear()
  installFakeBackend()
  vi.spyOn(console, 'error').mockReturnValue()
})

/** The main process keeps the step, as it does for a real account. */
function resumeAt(step: string | null, answers: FakeAnswers = {}) {
  const bridge = installFakeBridge({
    'onboarding:get-step': () => step,
    'onboarding:get-user-info': () => ({ user_id: 'ada', email: 'ada@example.com' }),
    'onboarding:update-step': (next) => {
      step = next
      return { success: true }
    },
    ...answers,
  })
  return { bridge, screen: showScreen(<OnboardingFlow />) }
}

test('a set-up that failed halfway goes on with the same password', async () => {
  let isDiskFull = true
  const { bridge, screen } = resumeAt('ENCRYPTION_SETUP', {
    'db:init': () =>
      isDiskFull
        ? { success: false, reason: 'database_open_failed', error: 'The disk is full.', recoveryStarted: false }
        : { success: true, restored: false },
  })
  await screen.type('Encryption password', 'long enough')
  await screen.type('Confirm encryption password', 'long enough')
  await screen.press('Continue', 2)
  await screen.reads('The disk is full.')
  isDiskFull = false
  await screen.press('Continue')
  await screen.reads('Create a recovery key')
  expect(bridge.callsOf('crypto:setup')).toHaveLength(2)
})

test('after a restart the journal is opened first, and a phrase that nobody may have kept is replaced', async () => {
  let isOpen = false
  const { bridge, screen } = resumeAt('RECOVERY_KEY_SETUP', {
    'db:isInitialized': () => isOpen,
    'db:init': () => {
      isOpen = true
      return { success: true, restored: false }
    },
    'crypto:regenerateRecoveryKey': () => ({ success: true, recoveryKey: 'orchard lantern velvet' }),
  })
  await screen.type('Encryption password', 'long enough')
  await screen.press('Unlock journal')
  await screen.reads('If you create a new one, the old one will stop working immediately.')
  await screen.press('Create recovery key')
  await screen.reads('Save your recovery key')
  expect(bridge.callsOf('crypto:regenerateRecoveryKey')).toHaveLength(1)
})

test('a phrase that another device made meanwhile is replaced only by whoever has read so', async () => {
  let isKnown = false
  const { bridge, screen } = resumeAt('RECOVERY_KEY_SETUP', {
    'crypto:hasRecoveryKey': () => isKnown,
    'crypto:generateRecoveryKey': () => {
      isKnown = true
      return { success: false, error: 'This account already has a recovery key.' }
    },
  })
  await screen.press('Create recovery key')
  await screen.reads('If you create a new one, the old one will stop working immediately.')
  expect(bridge.callsOf('crypto:regenerateRecoveryKey')).toEqual([])
})

test('neither an empty name nor a lost session keeps anyone from the journal', async () => {
  const { bridge, screen } = resumeAt('DISPLAY_NAME_SETUP', {
    'onboarding:complete': () => ({ success: false, error: 'The disk is full.' }),
  })
  await screen.type('Name or nickname (optional)', '   ')
  await screen.press('Continue')
  await screen.press('Yes, send me updates')
  await screen.press('Start writing')
  await screen.reads('Could not open your journal. Please try again.')
  expect(screen.router.history.location.pathname).toBe('/journal')
  expect(bridge.callsOf('db:settings:update')).toEqual([])
})

test('a pasted name has no line breaks', () => {
  expect(collapseLineBreaks(' Ada\r\n\nLovelace\n')).toBe('Ada Lovelace')
})

test.each<[string, string, FakeAnswers, string]>([
  ['took the wrong account', 'ENCRYPTION_SETUP', { 'user-cache:exists': () => false }, 'No local changes are waiting'],
  [
    'forgot the password since the last start',
    'RECOVERY_KEY_SETUP',
    {
      'db:isInitialized': () => false,
      'sync:countUnsynced': () => ({ success: false, error: 'The journal is locked' }),
    },
    'Because the journal is locked',
  ],
])('whoever %s can leave', async (_case, step, answers, warning) => {
  const { bridge, screen } = resumeAt(step, answers)
  await screen.press('Sign out')
  await screen.reads(warning)
  const [confirm] = [...document.querySelectorAll<HTMLButtonElement>('[role=alertdialog] button')].slice(-1)
  confirm?.click()
  await vi.waitFor(() => expect(bridge.callsOf('app-state:clear-all-data')).toHaveLength(1))
})

test('without a stored step the way out is told', async () => {
  await resumeAt(null).screen.reads('Please restart Orvale and try again.')
})
