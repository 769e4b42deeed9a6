// @vitest-environment happy-dom
import { useState } from 'react'
import { test } from 'vitest'
import { getBackendClient } from '../account/session/backend-client.ts'
import { installFakeBackend } from '../testing/fake-backend.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { AccountSection } from './account-section.tsx'
import type { UnavailableReason } from './availability.tsx'

/**
 * Keeps the reason in state, so that pressing the button changes the prop of a section that stays
 * mounted. Rendering a new section would not show that it reacts to the change.
 */
function SectionWithReconnectButton() {
  const [reason, setReason] = useState<UnavailableReason>('offline')
  return (
    <>
      <button type="button" onClick={() => setReason(null)}>
        Reconnect
      </button>
      <AccountSection remoteReason={reason} />
    </>
  )
}

// The sign-in comes first because it needs a backend that answers. Waiting for "Not available"
// proves that the address was missing while offline, and the backend is up again before the press,
// so a load started by it can succeed.
test('shows the email address as soon as the user is online again', async () => {
  const backend = installFakeBackend()
  installFakeBridge()
  await getBackendClient().signInWithPassword({ email: 'ada@example.com', password: 'right password' })
  backend.isDown = true
  const screen = renderScreen(<SectionWithReconnectButton />)
  await screen.waitForText('Not available')
  backend.isDown = false
  await screen.press('Reconnect')
  await screen.waitForText('ada@example.com')
})
