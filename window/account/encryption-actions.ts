/** The window's way to the key operations, each followed by opening the journal where it needs that. None of them throws. */

import type { AutoUnlockResult, RecoveryKeyOutcome, UnlockPreferences } from '#shared/bridge/crypto.ts'
import type { Failure, Outcome } from '#shared/bridge/outcome.ts'
import type { DatabasePreparationFailure } from '#shared/database-preparation.ts'
import { errorText } from '#shared/error-text.ts'
import type { UnlockMode } from '#shared/unlock-modes.ts'
import { requestDatabaseInit } from '../data/database-api.ts'
import { useAppStore } from '../state/app-store.ts'

interface UnlockFailure extends Failure {
  /** The journal was being restored from the backend; otherwise this device's data was left as it is. */
  databaseRecoveryStarted?: boolean
  databaseFailureReason?: DatabasePreparationFailure
}

type UnlockOutcome = { success: true; error?: undefined } | UnlockFailure

export type AutoUnlockOutcome = AutoUnlockResult & { databaseRecoveryStarted?: boolean }

/** The actions are always the same ones, so effects may depend on them. */
export const useEncryptionActions = () => actions

const actions = {
  unlockEncryption: (userId: string, email: string, password: string) =>
    orFailure('Unlock failed', () => unlockEncryption(userId, email, password)),

  /** With the password that this device remembers, if it does. */
  async autoUnlock(): Promise<AutoUnlockOutcome> {
    try {
      const unlocked = await appCrypto.autoUnlock({ refreshFromRemote: isBackendAtHand() })
      if (!unlocked.success) return unlocked
      const opened = await openJournal()
      if (opened.success) return unlocked
      const { error, databaseRecoveryStarted } = opened
      return { success: false, tried: true, reason: 'provider_unavailable', error, databaseRecoveryStarted }
    } catch (error) {
      return { success: false, tried: false, error: errorText(error, 'Auto-unlock failed') }
    }
  },

  changeEncryptionPassword: (oldPassword: string, newPassword: string): Promise<Outcome> =>
    orFailure('Password change failed', async () =>
      withText(await appCrypto.changePassword({ oldPassword, newPassword }), 'Incorrect current password'),
    ),

  resetPasswordWithRecoveryKey: (recoveryKey: string, newPassword: string): Promise<UnlockOutcome> =>
    orFailure('Password reset failed', async () => {
      const reset = await appCrypto.resetPasswordWithRecoveryKey({ recoveryKey, newPassword })
      return reset.success ? openJournal() : withText(reset, 'Invalid recovery key')
    }),

  async hasRecoveryKey(): Promise<boolean> {
    try {
      return await appCrypto.hasRecoveryKey()
    } catch {
      return false
    }
  },

  generateRecoveryKey: () => newRecoveryKey(() => appCrypto.generateRecoveryKey(), 'Failed to generate recovery key'),
  regenerateRecoveryKey: () =>
    newRecoveryKey(() => appCrypto.regenerateRecoveryKey(), 'Failed to regenerate recovery key'),

  revokeRecoveryKey: (): Promise<Outcome> =>
    orFailure('Failed to revoke recovery key', async () =>
      withText(await appCrypto.revokeRecoveryKey(), 'Failed to revoke recovery key'),
    ),

  async getUnlockPreferences(): Promise<UnlockPreferences | null> {
    try {
      return await appCrypto.getUnlockPreferences()
    } catch (error) {
      console.error('Failed to load unlock preferences', error)
      return null
    }
  },

  /** The password is needed only to remember it. */
  setUnlockModePreference: (mode: UnlockMode, password?: string): Promise<Outcome> =>
    orFailure('Failed to update unlock mode', async () => {
      if (password !== undefined) await fetchKeys()
      return withText(
        await appCrypto.setUnlockMode(password === undefined ? { mode } : { mode, password }),
        'Failed to update unlock mode',
      )
    }),
}

/** Then the keys are fetched anew first, so that a password changed on another device works here. */
const isBackendAtHand = () => useAppStore.getState().capabilities.canUseAuth

/** A password that was changed on another device is the right one from then on. Without a connection the old one is. */
async function fetchKeys(): Promise<void> {
  const { user } = useAppStore.getState()
  if (user && isBackendAtHand()) await appCrypto.restoreCacheFromRemote({ userId: user.id, email: user.email })
}

async function unlockEncryption(userId: string, email: string, password: string): Promise<UnlockOutcome> {
  const unlocked = await appCrypto.unlock({ password, refreshFromRemote: isBackendAtHand() })
  if (!unlocked.success) {
    if (await appState.hasUserCache()) return withText(unlocked, 'Incorrect password')
    const unlockedWithFetchedKeys = await fetchKeysAndUnlock(userId, email, password)
    if (!unlockedWithFetchedKeys.success) return unlockedWithFetchedKeys
  }
  return openJournal()
}

/** The first unlock of an account on this device. */
async function fetchKeysAndUnlock(userId: string, email: string, password: string): Promise<Outcome> {
  if (!isBackendAtHand()) {
    return {
      success: false,
      error:
        'No locally cached keys. A connection to Orvale services is required for first-time unlock on this device.',
    }
  }
  const restored = await appCrypto.restoreCacheFromRemote({ userId, email })
  if (!restored.success) return { success: false, error: restored.error || 'No encryption keys found' }
  return withText(await appCrypto.unlock({ password }), 'Incorrect password')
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

function newRecoveryKey(create: () => Promise<RecoveryKeyOutcome>, failure: string): Promise<RecoveryKeyOutcome> {
  return orFailure(failure, async () => {
    const created = await create()
    if (created.success && !created.recoveryKey) return { success: false, error: failure }
    return withText(created, failure)
  })
}

/** A failure always has something to say. */
function withText<Result extends { success: boolean; error?: string | undefined }>(
  outcome: Result,
  fallback: string,
): Result {
  return outcome.success || outcome.error ? outcome : { ...outcome, error: fallback }
}

async function orFailure<Result>(fallback: string, action: () => Promise<Result>): Promise<Result | Failure> {
  try {
    return await action()
  } catch (error) {
    return { success: false, error: errorText(error, fallback) }
  }
}
