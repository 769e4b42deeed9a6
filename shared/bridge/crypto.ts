import type { UnlockMode } from '../unlock-modes.ts'
import type { Outcome } from './outcome.ts'

export interface CryptoRequests {
  'crypto:setup': (account: { userId: string; email: string; password: string }) => Outcome
  'crypto:unlock': (attempt: { password: string; refreshFromRemote?: boolean }) => Outcome
  /** `noKeys` means that the backend has no keys for this account yet. The user then has to set up the encryption. */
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
  /** Whether the program has tried to read the password that this device remembers. */
  tried: boolean
  /** Why this request hasn't unlocked the journal. Missing if it has. */
  reason?: 'already_unlocked' | 'no_cache' | 'prompt_required' | 'provider_unavailable' | 'password_rejected'
  /** Only present if the request had invalid arguments. */
  error?: string
}

export interface UnlockPreferences {
  mode: UnlockMode
  isSupported: Record<UnlockMode, boolean>
  hasRememberedCredential: boolean
}
