import type { UnlockMode } from '../unlock-modes.ts'
import type { Outcome } from './outcome.ts'

export interface CryptoRequests {
  'crypto:setup': (account: { userId: string; email: string; password: string }) => Outcome
  'crypto:unlock': (attempt: { password: string; refreshFromRemote?: boolean }) => Outcome
  /** `noKeys`: the account has no key row yet, so it still has to be set up. */
  'crypto:restoreCacheFromRemote': (account: {
    userId: string
    email: string
  }) => Outcome | { success: false; noKeys: true; error?: undefined }
  'crypto:lock': () => { success: true }
  'crypto:changePassword': (change: { oldPassword: string; newPassword: string }) => Outcome
  'crypto:generateRecoveryKey': () => RecoveryKeyOutcome
  'crypto:regenerateRecoveryKey': () => RecoveryKeyOutcome
  'crypto:hasRecoveryKey': () => boolean
  'crypto:revokeRecoveryKey': () => Outcome
  'crypto:resetPasswordWithRecoveryKey': (reset: { recoveryKey: string; newPassword: string }) => Outcome
  'crypto:autoUnlock': (options: { refreshFromRemote?: boolean }) => AutoUnlockResult
  'crypto:getUnlockPreferences': () => UnlockPreferences
  'crypto:setUnlockMode': (choice: { mode: UnlockMode; password?: string }) => Outcome
}

export type RecoveryKeyOutcome = Outcome<{ recoveryKey: string }>

export interface AutoUnlockResult {
  success: boolean
  /** A password was asked of the device. */
  tried: boolean
  /** Absent only after a successful unlock. */
  reason?: 'already_unlocked' | 'no_cache' | 'prompt_required' | 'provider_unavailable' | 'password_rejected'
  /** Only for a refused payload. */
  error?: string
}

export interface UnlockPreferences {
  mode: UnlockMode
  isSupported: Record<UnlockMode, boolean>
  hasRememberedCredential: boolean
}
