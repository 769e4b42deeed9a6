/** Unlocks the journal, and changes its password, recovery phrase and unlock mode. These functions never throw. */

import type { AutoUnlockResult, RecoveryKeyOutcome, UnlockPreferences } from '#shared/bridge/crypto.ts'
import type { Failure, Outcome } from '#shared/bridge/outcome.ts'
import type { DatabasePreparationFailure } from '#shared/database-preparation.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import type { UnlockMode } from '#shared/unlock-modes.ts'
import { requestDatabaseInit } from '../data/database-api.ts'
import { useAppStore } from '../state/app-store.ts'

interface UnlockFailure extends Failure {
  /**
   * Whether the program has begun to restore the journal from the backend. If not, the data on this device is
   * unchanged.
   */
  databaseRecoveryStarted?: boolean
  databaseFailureReason?: DatabasePreparationFailure
}

type UnlockOutcome = { success: true; error?: undefined } | UnlockFailure

export type AutoUnlockOutcome = AutoUnlockResult & { databaseRecoveryStarted?: boolean }

/** Returns the same functions each time, so effects can depend on them. */
export const useEncryptionActions = () => actions

const actions = {
  unlockEncryption: (userId: string, email: string, password: string) =>
    catchErrorAsFailure('Unlock failed', () => unlockAndOpenJournal(userId, email, password)),

  /** Unlocks the journal with the password that this device remembers, if there is one. */
  async autoUnlock(): Promise<AutoUnlockOutcome> {
    try {
      const unlocked = await appCrypto.autoUnlock({ refreshFromRemote: isBackendAvailable() })
      if (!unlocked.success) return unlocked
      const opened = await openJournal()
      if (opened.success) return unlocked
      const { error, databaseRecoveryStarted } = opened
      return { success: false, tried: true, reason: 'provider_unavailable', error, databaseRecoveryStarted }
    } catch (error) {
      return { success: false, tried: false, error: getErrorMessage(error, 'Auto-unlock failed') }
    }
  },

  changeEncryptionPassword: (oldPassword: string, newPassword: string): Promise<Outcome> =>
    catchErrorAsFailure('Password change failed', async () =>
      withErrorText(await appCrypto.changePassword({ oldPassword, newPassword }), 'Incorrect current password'),
    ),

  resetPasswordWithRecoveryKey: (recoveryKey: string, newPassword: string): Promise<UnlockOutcome> =>
    catchErrorAsFailure('Password reset failed', async () => {
      const reset = await appCrypto.resetPasswordWithRecoveryKey({ recoveryKey, newPassword })
      return reset.success ? openJournal() : withErrorText(reset, 'Invalid recovery key')
    }),

  async hasRecoveryKey(): Promise<boolean> {
    try {
      return await appCrypto.hasRecoveryKey()
    } catch {
      return false
    }
  },

  generateRecoveryKey: () =>
    requestRecoveryKey(() => appCrypto.generateRecoveryKey(), 'Failed to generate recovery key'),
  regenerateRecoveryKey: () =>
    requestRecoveryKey(() => appCrypto.regenerateRecoveryKey(), 'Failed to regenerate recovery key'),

  revokeRecoveryKey: (): Promise<Outcome> =>
    catchErrorAsFailure('Failed to revoke recovery key', async () =>
      withErrorText(await appCrypto.revokeRecoveryKey(), 'Failed to revoke recovery key'),
    ),

  async getUnlockPreferences(): Promise<UnlockPreferences | null> {
    try {
      return await appCrypto.getUnlockPreferences()
    } catch (error) {
      console.error('Failed to load unlock preferences', error)
      return null
    }
  },

  /** `password` is only needed for modes in which this device remembers it. */
  setUnlockModePreference: (mode: UnlockMode, password?: string): Promise<Outcome> =>
    catchErrorAsFailure('Failed to update unlock mode', async () => {
      if (password !== undefined) await refreshKeysFromBackend()
      return withErrorText(
        await appCrypto.setUnlockMode(password === undefined ? { mode } : { mode, password }),
        'Failed to update unlock mode',
      )
    }),
}

const isBackendAvailable = () => useAppStore.getState().capabilities.canUseAuth

/**
 * Downloads the keys, so that a password that was changed on another device is accepted. Without a connection, the old
 * password stays valid on this device.
 */
async function refreshKeysFromBackend(): Promise<void> {
  const { user } = useAppStore.getState()
  if (user && isBackendAvailable()) await appCrypto.restoreCacheFromRemote({ userId: user.id, email: user.email })
}

async function unlockAndOpenJournal(userId: string, email: string, password: string): Promise<UnlockOutcome> {
  const unlocked = await appCrypto.unlock({ password, refreshFromRemote: isBackendAvailable() })
  if (unlocked.success) return openJournal()

  const hasKeysOnDevice = await appState.hasUserCache()
  if (hasKeysOnDevice) return withErrorText(unlocked, 'Incorrect password')

  const firstUnlock = await downloadKeysAndUnlock(userId, email, password)
  return firstUnlock.success ? openJournal() : firstUnlock
}

/** Downloads the keys and unlocks the journal. This is needed for the first unlock on this device. */
async function downloadKeysAndUnlock(userId: string, email: string, password: string): Promise<Outcome> {
  if (!isBackendAvailable()) {
    return {
      success: false,
      error:
        'No locally cached keys. A connection to Orvale services is required for first-time unlock on this device.',
    }
  }
  const restored = await appCrypto.restoreCacheFromRemote({ userId, email })
  if (!restored.success) return { success: false, error: restored.error || 'No encryption keys found' }
  return withErrorText(await appCrypto.unlock({ password }), 'Incorrect password')
}

async function openJournal(): Promise<UnlockOutcome> {
  const opened = await requestDatabaseInit()
  if (opened.success) return { success: true }
  return {
    success: false,
    error: opened.error || 'Failed to open local database',
    databaseRecoveryStarted: opened.recoveryStarted,
    databaseFailureReason: opened.reason,
  }
}

function requestRecoveryKey(
  request: () => Promise<RecoveryKeyOutcome>,
  errorMessage: string,
): Promise<RecoveryKeyOutcome> {
  return catchErrorAsFailure(errorMessage, async () => {
    const outcome = await request()
    if (outcome.success && outcome.recoveryKey) return outcome
    return { success: false, error: outcome.error || errorMessage }
  })
}

function withErrorText<Result extends { success: boolean; error?: string | undefined }>(
  outcome: Result,
  errorMessage: string,
): Result {
  const needsErrorText = !outcome.success && !outcome.error
  return needsErrorText ? { ...outcome, error: errorMessage } : outcome
}

async function catchErrorAsFailure<Result>(
  errorMessage: string,
  action: () => Promise<Result>,
): Promise<Result | Failure> {
  try {
    return await action()
  } catch (error) {
    return { success: false, error: getErrorMessage(error, errorMessage) }
  }
}
