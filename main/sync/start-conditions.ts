/** Decides from the state of the program whether a sync cycle can start. */

import { createLogger } from '#services/logging/logger.ts'
import type { SyncWorkerMode } from '#services/sync/worker-messages.ts'
import type { AppStateSnapshot } from '#shared/app-state.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { isDatabaseInitialized, isDatabaseOpen } from '../db/connection.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

const log = createLogger('SyncManager')

export interface Credentials {
  userId: string
  accessToken: string
}

export const isSyncPossible = ({ appState, capabilities }: AppStateSnapshot) =>
  capabilities.canUseSync && (appState === 'APP_UNLOCKED' || appState === 'APP_UPDATING')

/**
 * Returns whether sync is paused although the backend can be reached: because the user has postponed the journal
 * update, or has to sign in again. The window must not say that everything is synced then.
 */
export function isSyncPaused({ appState, capabilities, availabilityReason }: AppStateSnapshot): boolean {
  if (availabilityReason !== 'ok') return false
  const mustSignIn = appState === 'APP_UNLOCKED_NEEDS_REAUTH'
  const isUpdatePostponed = appState === 'APP_UNLOCKED' && !capabilities.canUseSync
  return mustSignIn || isUpdatePostponed
}

export function findReasonNotToSync(mode: SyncWorkerMode, { userId, accessToken }: Credentials): string | null {
  const session = getSessionTokenService()
  if (!userId || !accessToken) {
    log.error('Sync aborted: missing credentials')
    return 'Not initialized - missing credentials'
  }
  if (session.getUserId() !== userId) return 'Authenticated account mismatch'
  if (session.isTokenExpired(accessToken)) {
    log.error('Sync aborted: access token expired')
    return 'Access token expired'
  }
  // A restore fills the database before the program marks it as ready.
  const isDatabaseReady = mode === 'restore' ? isDatabaseOpen() : isDatabaseInitialized()
  if (!isDatabaseReady || !isUnlocked()) {
    log.error('Sync aborted: database not ready or encryption locked')
    return 'Database not initialized or encryption locked'
  }
  return null
}
