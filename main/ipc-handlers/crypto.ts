/** Handles requests about passwords and encryption keys. Failed requests return an error text for the user. */

import { z } from 'zod'
import { BackendUnreachableError } from '#services/backend/client.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { Failure, Outcome } from '#shared/bridge/outcome.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { UNLOCK_MODES } from '#shared/unlock-modes.ts'
import { refreshExistingKeyMaterial, restoreCacheFromRemote } from '../crypto/key-material.ts'
import { KeyRequestRefused } from '../crypto/key-request-checks.ts'
import { changePassword, resetPasswordWithRecoveryKey } from '../crypto/password-change.ts'
import { createRecoveryKey, hasRecoveryKey, revokeRecoveryKey } from '../crypto/recovery-key.ts'
import { setUpEncryption } from '../crypto/setup.ts'
import { autoUnlock, lockJournal, performUnlockWithPassword } from '../crypto/unlock.ts'
import { changeUnlockMode, getUnlockPreferences } from '../crypto/unlock-mode.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { handleEvenWhenLocked, handleWithWindowEvenWhenLocked } from '../ipc/requests.ts'
import { savePendingEdits } from '../shutdown/pending-edits.ts'

const log = createLogger('CryptoIPC')

/**
 * Spaces are not trimmed, so a password of a single space passes.
 */
const nonEmptyText = z.string().min(1)
/** Can be empty, because an account may have no email address. */
const email = z.string()

const cryptoSetupSchema = z.strictObject({ userId: nonEmptyText, email, password: nonEmptyText })
/**
 * If the window leaves out `refreshFromRemote`, the parsed request contains `false`, so the
 * handler never sees it undefined.
 */
const cryptoUnlockSchema = z.strictObject({ password: nonEmptyText, refreshFromRemote: z.boolean().default(false) })
const cryptoRestoreCacheFromRemoteSchema = z.strictObject({ userId: nonEmptyText, email })
const cryptoChangePasswordSchema = z.strictObject({ oldPassword: nonEmptyText, newPassword: nonEmptyText })
const cryptoResetPasswordWithRecoveryKeySchema = z.strictObject({
  recoveryKey: nonEmptyText,
  newPassword: nonEmptyText,
})
const cryptoAutoUnlockSchema = z.strictObject({ refreshFromRemote: z.boolean().default(false) })
/**
 * The schema does not link the two fields. The password may be missing or empty for any mode, and
 * `changeUnlockMode` gets both values as they are.
 */
const cryptoSetUnlockModeSchema = z.strictObject({ mode: z.enum(UNLOCK_MODES), password: z.string().optional() })

/**
 * All these requests must work while the journal is locked, because setup, unlocking and password
 * resets start from that state. Most handlers parse inside their `try`, so an invalid payload also
 * becomes a failure result instead of a thrown error.
 */
export function registerCryptoHandlers(): void {
  handleEvenWhenLocked('crypto:setup', async (payload) => {
    try {
      const { userId, email, password } = parseIpcPayload('crypto:setup', cryptoSetupSchema, payload)
      await setUpEncryption(userId, email, password)
      return { success: true }
    } catch (error) {
      return toFailure('Setup failed', error, getErrorMessage(error, 'Setup failed'))
    }
  })

  handleEvenWhenLocked('crypto:unlock', async (payload) => {
    try {
      const { password, refreshFromRemote } = parseIpcPayload('crypto:unlock', cryptoUnlockSchema, payload)
      // The refresh function is called first, and its result is handed to the unlock without being
      // awaited here.
      await performUnlockWithPassword(password, refreshExistingKeyMaterial(refreshFromRemote))
      return { success: true }
    } catch (error) {
      // The text is fixed, so the window does not see the message of an unexpected error, which
      // goes to the log instead. A refused key request or an unreachable backend still keeps its
      // own message.
      return toFailure('Unlock failed', error, 'Incorrect password')
    }
  })

  handleEvenWhenLocked('crypto:restoreCacheFromRemote', async (payload) => {
    try {
      const schema = cryptoRestoreCacheFromRemoteSchema
      const { userId, email } = parseIpcPayload('crypto:restoreCacheFromRemote', schema, payload)
      // The window can tell three results apart: restored, nothing to restore (`noKeys`, without
      // an error text), and a failure with an error text when the call throws.
      return (await restoreCacheFromRemote(userId, email)) ? { success: true } : { success: false, noKeys: true }
    } catch (error) {
      return toFailure('Restore cache from remote failed', error, getErrorMessage(error, 'Failed to restore cache'))
    }
  })

  handleWithWindowEvenWhenLocked('crypto:lock', async (window) => {
    // This never throws, so the journal is locked even if saving has failed. An unlocked journal would be worse than a
    // lost sentence.
    await savePendingEdits(window)
    // Locking must come after the save, because requests such as `db:entries:upsert` fail once the
    // journal is locked.
    lockJournal()
    return { success: true }
  })

  handleEvenWhenLocked('crypto:changePassword', async (payload) => {
    try {
      const schema = cryptoChangePasswordSchema
      const { oldPassword, newPassword } = parseIpcPayload('crypto:changePassword', schema, payload)
      await changePassword(oldPassword, newPassword)
      return { success: true }
    } catch (error) {
      return toFailure('Password change failed', error, getErrorMessage(error, 'Password change failed'))
    }
  })

  // Both requests share one function. The verb decides whether the key counts as the first one and
  // fills in the error texts.
  handleEvenWhenLocked('crypto:generateRecoveryKey', () => createRecoveryKeyIfUnlocked('generate'))
  handleEvenWhenLocked('crypto:regenerateRecoveryKey', () => createRecoveryKeyIfUnlocked('regenerate'))
  // Passed on directly, so errors from it are not converted by `toFailure`.
  handleEvenWhenLocked('crypto:hasRecoveryKey', hasRecoveryKey)

  handleEvenWhenLocked('crypto:revokeRecoveryKey', async () => {
    try {
      await revokeRecoveryKey()
      return { success: true }
    } catch (error) {
      return toFailure('Revoke recovery key failed', error, getErrorMessage(error, 'Failed to revoke recovery key'))
    }
  })

  handleEvenWhenLocked('crypto:resetPasswordWithRecoveryKey', async (payload) => {
    try {
      const schema = cryptoResetPasswordWithRecoveryKeySchema
      // The recovery key takes the place of the old password, which this request does not ask for.
      const { recoveryKey, newPassword } = parseIpcPayload('crypto:resetPasswordWithRecoveryKey', schema, payload)
      await resetPasswordWithRecoveryKey(recoveryKey, newPassword)
      return { success: true }
    } catch (error) {
      return toFailure(
        'Reset password with recovery key failed',
        error,
        getErrorMessage(error, 'Password reset failed'),
      )
    }
  })

  handleEvenWhenLocked('crypto:autoUnlock', async (payload) => {
    // Declared outside the `try` so that the `catch` covers only the parsing. An error from
    // `autoUnlock` is therefore not reported as an invalid request.
    let refreshFromRemote: boolean
    try {
      refreshFromRemote = parseIpcPayload('crypto:autoUnlock', cryptoAutoUnlockSchema, payload).refreshFromRemote
    } catch {
      log.warn('Auto-unlock request rejected')
      // This handler builds its own failure instead of using `toFailure`, because the answer also
      // needs `tried` and `reason`. Here `tried: false` says that no unlock was attempted.
      return { success: false, tried: false, reason: 'provider_unavailable', error: 'Invalid auto-unlock request' }
    }
    return await autoUnlock(refreshFromRemote)
  })

  handleEvenWhenLocked('crypto:getUnlockPreferences', getUnlockPreferences)

  handleEvenWhenLocked('crypto:setUnlockMode', async (payload) => {
    try {
      const { mode, password } = parseIpcPayload('crypto:setUnlockMode', cryptoSetUnlockModeSchema, payload)
      await changeUnlockMode(mode, password)
      return { success: true }
    } catch (error) {
      return toFailure('Set unlock mode failed', error, getErrorMessage(error, 'Failed to set unlock mode'))
    }
  })
}

/**
 * Checks the lock itself, because its handlers also run while the journal is locked. For example,
 * "generate" on a locked journal returns "Encryption must be unlocked to generate recovery key",
 * and nothing is logged.
 */
async function createRecoveryKeyIfUnlocked(verb: 'generate' | 'regenerate'): Promise<Outcome<{ recoveryKey: string }>> {
  if (!isUnlocked()) return { success: false, error: `Encryption must be unlocked to ${verb} recovery key` }
  try {
    // "generate" passes `isFirst: true` and "regenerate" passes `false`. The `await` must stay
    // inside the `try`, or a rejected promise would skip the `catch` below.
    return { success: true, recoveryKey: await createRecoveryKey({ isFirst: verb === 'generate' }) }
  } catch (error) {
    const logMessage = verb === 'generate' ? 'Generate recovery key failed' : 'Regenerate recovery key failed'
    return toFailure(logMessage, error, getErrorMessage(error, `Failed to ${verb} recovery key`))
  }
}

/**
 * Converts an error into a failure for the window. Errors that were written for the user keep their message. Any other
 * error is logged, and the window gets `errorForUser` instead.
 */
function toFailure(logMessage: string, error: unknown, errorForUser: string): Failure {
  // These two kinds of error return early, so they are not logged. A new error class whose text is
  // meant for the user must be added here, or its text depends on what the caller passes as
  // `errorForUser`.
  if (error instanceof KeyRequestRefused || error instanceof BackendUnreachableError)
    return { success: false, error: error.message }
  // The log gets the message of the error itself, even if the window gets a fixed text such as
  // "Incorrect password".
  log.error(logMessage, { error: getErrorMessage(error) })
  return { success: false, error: errorForUser }
}
