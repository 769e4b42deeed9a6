/** The key requests. Their failures are answered as a text for the person at the window instead of being thrown. */

import { z } from 'zod'
import { BackendUnreachableError } from '#services/backend/client.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { Failure, Outcome } from '#shared/bridge/outcome.ts'
import { errorText } from '#shared/error-text.ts'
import { UNLOCK_MODES } from '#shared/unlock-modes.ts'
import { KeyRequestRefused } from '../crypto/checkpoints.ts'
import { refreshExistingKeyMaterial, restoreCacheFromRemote } from '../crypto/key-material.ts'
import { changePassword, resetPasswordWithRecoveryKey } from '../crypto/password-change.ts'
import { createRecoveryKey, hasRecoveryKey, revokeRecoveryKey } from '../crypto/recovery.ts'
import { setUpEncryption } from '../crypto/setup.ts'
import { autoUnlock, lockJournal, performUnlockWithPassword } from '../crypto/unlock.ts'
import { changeUnlockMode, getUnlockPreferences } from '../crypto/unlock-mode.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { handleAlways, handleAlwaysWithWindow } from '../ipc/requests.ts'
import { savePendingEdits } from '../shutdown/pending-edits.ts'

const log = createLogger('CryptoIPC')

const typed = z.string().min(1)
/** Empty when the account has none. */
const email = z.string()

const cryptoSetupSchema = z.strictObject({ userId: typed, email, password: typed })
const cryptoUnlockSchema = z.strictObject({ password: typed, refreshFromRemote: z.boolean().default(false) })
const cryptoRestoreCacheFromRemoteSchema = z.strictObject({ userId: typed, email })
const cryptoChangePasswordSchema = z.strictObject({ oldPassword: typed, newPassword: typed })
const cryptoResetPasswordWithRecoveryKeySchema = z.strictObject({ recoveryKey: typed, newPassword: typed })
const cryptoAutoUnlockSchema = z.strictObject({ refreshFromRemote: z.boolean().default(false) })
const cryptoSetUnlockModeSchema = z.strictObject({ mode: z.enum(UNLOCK_MODES), password: z.string().optional() })

export function registerCryptoHandlers(): void {
  handleAlways('crypto:setup', async (account) => {
    try {
      const { userId, email, password } = parseIpcPayload('crypto:setup', cryptoSetupSchema, account)
      await setUpEncryption(userId, email, password)
      return { success: true }
    } catch (error) {
      return failure('Setup failed', error, errorText(error, 'Setup failed'))
    }
  })

  handleAlways('crypto:unlock', async (attempt) => {
    try {
      const { password, refreshFromRemote } = parseIpcPayload('crypto:unlock', cryptoUnlockSchema, attempt)
      await performUnlockWithPassword(password, refreshExistingKeyMaterial(refreshFromRemote))
      return { success: true }
    } catch (error) {
      return failure('Unlock failed', error, 'Incorrect password')
    }
  })

  handleAlways('crypto:restoreCacheFromRemote', async (account) => {
    try {
      const schema = cryptoRestoreCacheFromRemoteSchema
      const { userId, email } = parseIpcPayload('crypto:restoreCacheFromRemote', schema, account)
      return (await restoreCacheFromRemote(userId, email)) ? { success: true } : { success: false, noKeys: true }
    } catch (error) {
      return failure('Restore cache from remote failed', error, errorText(error, 'Failed to restore cache'))
    }
  })

  handleAlwaysWithWindow('crypto:lock', async (window) => {
    // Locks whatever the answer: a journal left open would be worse than a sentence that could not be saved.
    await savePendingEdits(window)
    lockJournal()
    return { success: true }
  })

  handleAlways('crypto:changePassword', async (change) => {
    try {
      const schema = cryptoChangePasswordSchema
      const { oldPassword, newPassword } = parseIpcPayload('crypto:changePassword', schema, change)
      await changePassword(oldPassword, newPassword)
      return { success: true }
    } catch (error) {
      return failure('Password change failed', error, errorText(error, 'Password change failed'))
    }
  })

  handleAlways('crypto:generateRecoveryKey', () => newRecoveryKey('generate'))
  handleAlways('crypto:regenerateRecoveryKey', () => newRecoveryKey('regenerate'))
  handleAlways('crypto:hasRecoveryKey', hasRecoveryKey)

  handleAlways('crypto:revokeRecoveryKey', async () => {
    try {
      await revokeRecoveryKey()
      return { success: true }
    } catch (error) {
      return failure('Revoke recovery key failed', error, errorText(error, 'Failed to revoke recovery key'))
    }
  })

  handleAlways('crypto:resetPasswordWithRecoveryKey', async (reset) => {
    try {
      const schema = cryptoResetPasswordWithRecoveryKeySchema
      const { recoveryKey, newPassword } = parseIpcPayload('crypto:resetPasswordWithRecoveryKey', schema, reset)
      await resetPasswordWithRecoveryKey(recoveryKey, newPassword)
      return { success: true }
    } catch (error) {
      return failure('Reset password with recovery key failed', error, errorText(error, 'Password reset failed'))
    }
  })

  handleAlways('crypto:autoUnlock', async (options) => {
    let refreshFromRemote: boolean
    try {
      refreshFromRemote = parseIpcPayload('crypto:autoUnlock', cryptoAutoUnlockSchema, options).refreshFromRemote
    } catch {
      log.warn('Auto-unlock request rejected')
      return { success: false, tried: false, reason: 'provider_unavailable', error: 'Invalid auto-unlock request' }
    }
    return await autoUnlock(refreshFromRemote)
  })

  handleAlways('crypto:getUnlockPreferences', getUnlockPreferences)

  handleAlways('crypto:setUnlockMode', async (choice) => {
    try {
      const { mode, password } = parseIpcPayload('crypto:setUnlockMode', cryptoSetUnlockModeSchema, choice)
      await changeUnlockMode(mode, password)
      return { success: true }
    } catch (error) {
      return failure('Set unlock mode failed', error, errorText(error, 'Failed to set unlock mode'))
    }
  })
}

async function newRecoveryKey(verb: 'generate' | 'regenerate'): Promise<Outcome<{ recoveryKey: string }>> {
  if (!isUnlocked()) return { success: false, error: `Encryption must be unlocked to ${verb} recovery key` }
  try {
    return { success: true, recoveryKey: await createRecoveryKey({ isFirst: verb === 'generate' }) }
  } catch (error) {
    const message = verb === 'generate' ? 'Generate recovery key failed' : 'Regenerate recovery key failed'
    return failure(message, error, errorText(error, `Failed to ${verb} recovery key`))
  }
}

/** A refusal speaks for itself. Of everything else the log keeps the reason, and the window reads `answer`. */
function failure(message: string, error: unknown, answer: string): Failure {
  if (error instanceof KeyRequestRefused || error instanceof BackendUnreachableError)
    return { success: false, error: error.message }
  log.error(message, { error: errorText(error) })
  return { success: false, error: answer }
}
