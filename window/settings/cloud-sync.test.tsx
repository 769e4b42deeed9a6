// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { installFakeBridge } from '../testing/fake-bridge.ts'
import { showScreen } from '../testing/show-screen.tsx'
import { CloudSync } from './cloud-sync.tsx'

const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

test.each<[string, string, SyncStatusPayload, Parameters<typeof CloudSync>[0]['syncReason']]>([
  ['Synced', 'Never', { status: 'idle', lastSyncCompletedAt: null }, null],
  ['Syncing…', 'Just now', { status: 'syncing', lastSyncCompletedAt: ago(0.9) }, null],
  ['Some data hasn’t synced', '59m ago', { status: 'partial', lastSyncCompletedAt: ago(59.9) }, null],
  ['Sync error', '1h ago', { status: 'error', lastSyncCompletedAt: ago(61) }, null],
  ['Offline', '23h ago', { status: 'error', lastSyncCompletedAt: ago(23.5 * 60) }, 'offline'],
  ['Unavailable', 'Just now', { status: 'idle', lastSyncCompletedAt: ago(0) }, 'server_unavailable'],
])('%s, last synced %s', async (label, time, status, reason) => {
  const bridge = installFakeBridge({ 'sync:getStatus': () => ({ status: 'idle', lastSyncCompletedAt: null }) })
  const screen = showScreen(<CloudSync syncReason={reason} />)
  await vi.waitFor(() => expect(bridge.callsOf('sync:getStatus')).toHaveLength(1)) // from then on it listens
  bridge.notify('sync:status-changed', status)
  await screen.reads(label)
  await screen.reads(`Last synced: ${time}`)
  const isOpen = reason === null && status.status !== 'syncing'
  expect(document.querySelector('button')?.getAttribute('aria-disabled') === 'true').toBe(!isOpen)
})
