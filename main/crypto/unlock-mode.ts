import { wipe } from '#services/crypto/sodium.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { UnlockPreferences } from '#shared/bridge/crypto.ts'
import type { UnlockMode } from '#shared/unlock-modes.ts'
import { getUnlockMode, loadUserCache, setUnlockMode, type UserCache } from '../caches/user-cache.ts'
import { KeyRequestRefused } from './key-request-checks.ts'
import { unwrapDEKWithPassword } from './password-wrapper.ts'
import {
  clearRememberedPassword,
  hasRememberedPassword,
  isRememberedCredentialSupported,
  setRememberedPassword,
} from './remembered-password.ts'
import { isBiometricSupported } from './unlock-providers.ts'

const log = createLogger('CryptoIPC')

export async function getUnlockPreferences(): Promise<UnlockPreferences> {
  return {
    mode: getUnlockMode(),
    isSupported: {
      always_ask: true,
      remember_on_device: await isRememberedCredentialSupported(),
      biometric: isBiometricSupported(),
    },
    hasRememberedCredential: hasRememberedPassword(),
  }
}

/**
 * Chooses how this device unlocks the journal. The mode "remember_on_device" requires the password. Otherwise, anybody
 * who finds the journal unlocked could choose this mode.
 */
export async function changeUnlockMode(mode: UnlockMode, password?: string): Promise<void> {
  const cache = loadUserCache()
  if (!cache) throw new KeyRequestRefused('No local encryption keys')

  if (mode === 'remember_on_device') await checkAndRememberPassword(password, cache)
  else clearRememberedPassword()

  if (mode === 'biometric') {
    log.info('Biometric mode requested but unsupported — preference stored, prompt will remain active')
  }
  const isModeStored = setUnlockMode(mode)
  if (!isModeStored) throw new KeyRequestRefused('Failed to persist unlock mode')
}

async function checkAndRememberPassword(password: string | undefined, cache: UserCache): Promise<void> {
  if (!password) throw new KeyRequestRefused('Password is required to enable remember-on-device')
  if (!(await isRememberedCredentialSupported())) {
    throw new KeyRequestRefused('OS credential storage is unavailable on this system')
  }
  const dek = await unwrapDEKWithPassword(password, cache).catch(() => {
    throw new KeyRequestRefused('Incorrect password')
  })
  wipe(dek)
  const isPasswordStored = await setRememberedPassword(password, cache.wrapped_dek)
  if (!isPasswordStored) throw new KeyRequestRefused('OS credential storage refused the write')
}
