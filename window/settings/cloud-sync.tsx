import { format } from 'date-fns'
import { useEffect, useState } from 'react'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { Button } from '../ui/button.tsx'
import type { UnavailableReason } from './availability.tsx'
import { SettingsGroup, SettingsRow } from './settings-group.tsx'

/** The group "Cloud Sync" of the settings. */
export function CloudSync({ syncReason }: { syncReason: UnavailableReason }) {
  const { status, lastSyncCompletedAt, forceSync } = useSyncStatus()
  const [isForcing, setIsForcing] = useState(false)
  const isSyncing = isForcing || status === 'syncing'

  async function syncNow() {
    setIsForcing(true)
    try {
      await forceSync() // how it went is told by the status
    } finally {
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
  const [known, setKnown] = useState<SyncStatusPayload>({ status: 'idle', lastSyncCompletedAt: null })
  useEffect(() => {
    let isCurrent = true
    const stop = sync.onStatusChange((news) => {
      isCurrent = false // newer than the answer that may still come
      setKnown(news)
    })
    sync.getStatus().then(
      (answer) => isCurrent && setKnown(answer),
      (error) => console.error('[CloudSync] The status could not be read:', error),
    )
    return () => {
      isCurrent = false
      stop()
    }
  }, [])
  return { ...known, forceSync: () => sync.forceSync() }
}

const STATUS_LABELS = {
  idle: 'Synced',
  syncing: 'Syncing…',
  partial: 'Some data hasn’t synced',
  error: 'Sync error',
} satisfies Record<SyncStatusPayload['status'], string>

function syncStatusLabel(status: SyncStatusPayload['status'], reason: UnavailableReason): string {
  if (reason === 'offline') return 'Offline'
  return reason === 'server_unavailable' ? 'Unavailable' : STATUS_LABELS[status]
}

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

/** As it is when the row is drawn. Every cycle draws it again. */
function describeLastSync(iso: string | null): string {
  if (!iso) return 'Never'
  const elapsed = Date.now() - Date.parse(iso)
  if (elapsed < MINUTE_MS) return 'Just now'
  if (elapsed < HOUR_MS) return `${Math.floor(elapsed / MINUTE_MS)}m ago`
  if (elapsed < 24 * HOUR_MS) return `${Math.floor(elapsed / HOUR_MS)}h ago`
  return format(iso, 'MMM d, h:mm a')
}
