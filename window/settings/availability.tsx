/** Tells whether the backend can be reached, and shows a message if it can't. */

import { CloudOff } from 'lucide-react'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { Alert, AlertDescription } from '../ui/alert.tsx'

/** Why the backend can't be reached, or null if it can. */
export type UnavailableReason = 'offline' | 'server_unavailable' | null

export function remoteUnavailableReason({ serviceStatus }: Pick<AppStateSnapshot, 'serviceStatus'>): UnavailableReason {
  if (!serviceStatus.hasInternet) return 'offline'
  return serviceStatus.isSupabaseAvailable ? null : 'server_unavailable'
}

/**
 * Returns why sync is unavailable. Returns null if sync works, or if it is only paused, for example because an update
 * of the journal was postponed.
 */
export function syncUnavailableReason({
  capabilities,
  availabilityReason,
}: Pick<AppStateSnapshot, 'capabilities' | 'availabilityReason'>): UnavailableReason {
  if (capabilities.canUseSync || availabilityReason === 'ok') return null
  return availabilityReason === 'offline' ? 'offline' : 'server_unavailable'
}

interface OfflineNoticeProps {
  reason: UnavailableReason
  offlineDescription: string
  unavailableDescription: string
}

export function OfflineNotice({ reason, offlineDescription, unavailableDescription }: OfflineNoticeProps) {
  if (!reason) return null
  return (
    <Alert className="mt-6">
      <CloudOff />
      <AlertDescription>
        <p className="font-medium">{reason === 'offline' ? "You're offline" : 'Service unavailable'}</p>
        <p className="text-label text-ink-soft">{reason === 'offline' ? offlineDescription : unavailableDescription}</p>
      </AlertDescription>
    </Alert>
  )
}
