// @vitest-environment happy-dom
import { test } from 'vitest'
import { installFakeBackend } from '../testing/fake-backend.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { DeleteAccount } from './delete-account.tsx'

test('asks for the new password if it was changed on another device', async () => {
  installFakeBackend()
  installFakeBridge({
    'crypto:unlock': ({ password, refreshFromRemote }) =>
      password === (refreshFromRemote ? 'new password' : 'old password')
        ? { success: true }
        : { success: false, error: 'Incorrect password' },
  })
  const screen = renderScreen(<DeleteAccount isSignedIn isDisabled={false} />)
  await screen.press('Delete account')
  await screen.type('Type DELETE to continue', 'DELETE')
  await screen.press('Continue')
  await screen.type('Encryption password', 'old password')
  await screen.press('Delete my account')
  await screen.waitForText('Incorrect password')
  await screen.type('Encryption password', 'new password')
  await screen.press('Delete my account')
  await screen.waitForText('No active session')
})
