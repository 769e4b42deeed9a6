// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { renderScreen } from '../testing/render-screen.tsx'
import { CloudSync } from './cloud-sync.tsx'

/**
 * Takes fractions too: 0.9 gives a time 54 seconds ago.
 */
const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

// The times lie close to the limits between units and are rounded down, so 59.9 minutes is still
// "59m ago" and 61 minutes is "1h ago". The last two rows show that a reason hides the status:
// "error" while offline reads "Offline".
test.each<[string, string, SyncStatusPayload, Parameters<typeof CloudSync>[0]['syncReason']]>([
  ['Synced', 'Never', { status: 'idle', lastSyncCompletedAt: null }, null],
  ['Syncing…', 'Just now', { status: 'syncing', lastSyncCompletedAt: minutesAgo(0.9) }, null],
  ['Some data hasn’t synced', '59m ago', { status: 'partial', lastSyncCompletedAt: minutesAgo(59.9) }, null],
  ['Sync error', '1h ago', { status: 'error', lastSyncCompletedAt: minutesAgo(61) }, null],
  ['Offline', '23h ago', { status: 'error', lastSyncCompletedAt: minutesAgo(23.5 * 60) }, 'offline'],
  ['Unavailable', 'Just now', { status: 'idle', lastSyncCompletedAt: minutesAgo(0) }, 'server_unavailable'],
])('shows the status "%s" and the last sync "%s"', async (label, time, status, reason) => {
  // The first answer is "idle" without a time, so other texts can only come from the notification.
  const bridge = installFakeBridge({ 'sync:getStatus': () => ({ status: 'idle', lastSyncCompletedAt: null }) })
  const screen = renderScreen(<CloudSync syncReason={reason} />)
  await vi.waitFor(() => expect(bridge.callsOf('sync:getStatus')).toHaveLength(1)) // the page now listens for changes
  // Must follow the wait above. The component subscribes before it reads the status, so a recorded
  // read proves that the notification will be received.
  bridge.notify('sync:status-changed', status)
  await screen.waitForText(label)
  await screen.waitForText(`Last synced: ${time}`)
  // A missing `aria-disabled` attribute counts as enabled.
  const isButtonEnabled = reason === null && status.status !== 'syncing'
  expect(document.querySelector('button')?.getAttribute('aria-disabled') === 'true').toBe(!isButtonEnabled)
})
