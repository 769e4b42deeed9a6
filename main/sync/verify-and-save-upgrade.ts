import { createLogger } from '#services/logging/logger.ts'
import { failedSyncResult, type SyncResult } from '#services/sync/worker-messages.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { getAppState } from '../app-state/app-state.ts'
import { loadUserCache, updateUserCache } from '../caches/user-cache.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

const log = createLogger('SyncManager')

/** The present encryption format of synced rows. */
const SYNC_CRYPTO_VERSION = 2

/**
 * Stores in the user cache that the journal update is complete. Returns a failed result if the update wasn't verified,
 * or if the user cache can't be written.
 */
export function verifyAndSaveUpgrade(result: SyncResult, exitCode: number | null, userId: string): SyncResult {
  if (!result.success) return result
  if (!isUpgradeVerified(result, exitCode, userId)) return failedSyncResult('Update verification was not received')
  try {
    const isSaved = updateUserCache({ sync_crypto_version: SYNC_CRYPTO_VERSION })
    if (isSaved) return result
  } catch (error) {
    log.error('Update could not be noted', { error: getErrorMessage(error) })
  }
  return failedSyncResult('Orvale update could not be saved')
}

function isUpgradeVerified({ upgradeVerified }: SyncResult, exitCode: number | null, userId: string): boolean {
  const hasWorkerSucceeded = upgradeVerified === true && exitCode === 0
  const isSameAccount = loadUserCache()?.user_id === userId && getSessionTokenService().getUserId() === userId
  return hasWorkerSucceeded && isSameAccount && isUnlocked() && getAppState().appState === 'APP_UPDATING'
}
