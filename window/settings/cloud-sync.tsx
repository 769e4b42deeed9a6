/*
 * Shows the state of the sync and lets the user start one. A hook reads the status once and then
 * follows the changes that are pushed to it, and the labels are derived from that on each render.
 * The reason passed by the caller takes priority over the status and disables the button.
 */
import { format } from 'date-fns'
import { useEffect, useState } from 'react'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { Button } from '../ui/button.tsx'
import type { UnavailableReason } from './availability.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'

/** The settings group that shows the sync status, with a button that starts a sync. */
export function CloudSync({ syncReason }: { syncReason: UnavailableReason }) {
  const { status, lastSyncCompletedAt, forceSync } = useSyncStatus()
  const [isForcing, setIsForcing] = useState(false)
  // The local flag covers the time from the click until the call ends, and the status covers syncs
  // started elsewhere.
  const isSyncing = isForcing || status === 'syncing'

  async function syncNow() {
    setIsForcing(true)
    try {
      await forceSync() // the sync status shows whether it has succeeded
    } finally {
      // Without this, a failed call would leave the button disabled.
      setIsForcing(false)
    }
  }

  return (
    <SettingsGroup title="Cloud Sync">
      <SettingsRow
        title={syncStatusLabel(status, syncReason)}
        description={`Last synced: ${describeLastSync(lastSyncCompletedAt)}`}
      >
        <Button variant="outline" disabled={isSyncing || syncReason !== null} onClick={() => void syncNow()}>
          {isSyncing ? 'Syncing…' : 'Sync now'}
        </Button>
      </SettingsRow>
    </SettingsGroup>
  )
}

function useSyncStatus(): SyncStatusPayload & { forceSync: () => Promise<unknown> } {
  const [syncStatus, setSyncStatus] = useState<SyncStatusPayload>({ status: 'idle', lastSyncCompletedAt: null })
  useEffect(() => {
    let isInitialStatusOutdated = false
    // Subscribes before reading, so that no change between the two steps is missed.
    const unsubscribe = sync.onStatusChange((newStatus) => {
      isInitialStatusOutdated = true
      setSyncStatus(newStatus)
    })
    sync.getStatus().then(
      (initialStatus) => {
        // A pushed status is newer than the answer to a read that is still running. If "syncing"
        // arrives first, a late "idle" must not replace it.
        if (!isInitialStatusOutdated) setSyncStatus(initialStatus)
      },
      (error) => console.error('[CloudSync] The status could not be read:', error),
    )
    return () => {
      // Also makes a read that ends after unmount leave the state alone.
      isInitialStatusOutdated = true
      unsubscribe()
    }
  }, [])
  return { ...syncStatus, forceSync: () => sync.forceSync() }
}

/**
 * `satisfies` makes a status without a label a type error.
 */
const STATUS_LABELS = {
  idle: 'Synced',
  syncing: 'Syncing…',
  partial: 'Some data hasn’t synced',
  error: 'Sync error',
} satisfies Record<SyncStatusPayload['status'], string>

/**
 * The reason is tested first, because the last known status says little while the backend can't be
 * reached.
 */
function syncStatusLabel(status: SyncStatusPayload['status'], reason: UnavailableReason): string {
  if (reason === 'offline') return 'Offline'
  if (reason === 'server_unavailable') return 'Unavailable'
  return STATUS_LABELS[status]
}

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

/** Returns when the last sync was, such as "5m ago". The text is only updated when the sync status changes. */
function describeLastSync(completedAt: string | null): string {
  if (!completedAt) return 'Never'
  const elapsedMs = Date.now() - Date.parse(completedAt)
  // A time slightly in the future, as with clocks that differ, gives a negative value and also
  // ends here.
  if (elapsedMs < MINUTE_MS) return 'Just now'
  // Rounds down: 59.9 minutes gives "59m ago", and from 60 minutes on the next line applies.
  if (elapsedMs < HOUR_MS) return `${Math.floor(elapsedMs / MINUTE_MS)}m ago`
  if (elapsedMs < 24 * HOUR_MS) return `${Math.floor(elapsedMs / HOUR_MS)}h ago`
  return format(completedAt, 'MMM d, h:mm a')
}
