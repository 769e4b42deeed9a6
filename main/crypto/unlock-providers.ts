/**
 * Decides whether the journal is unlocked with the password from the credential store, or whether the user has to type
 * the password.
 */

import { createLogger } from '#services/logging/logger.ts'
import { getUnlockMode, isRequireManualUnlockNext } from '../caches/user-cache.ts'
import {
  clearRememberedPassword,
  getRememberedPassword,
  hasRememberedPassword,
  isRememberedCredentialSupported,
} from './remembered-password.ts'

export interface UnlockProvider {
  kind: 'prompt' | 'stored_credential'
  /** Returns null if the user has to type the password. */
  obtainPassword(): Promise<string | null>
}

const log = createLogger('UnlockProvider')
const credentialLog = createLogger('StoredCredentialProvider')

const promptProvider: UnlockProvider = { kind: 'prompt', obtainPassword: async () => null }

const storedCredentialProvider: UnlockProvider = {
  kind: 'stored_credential',
  async obtainPassword() {
    if (!(await isRememberedCredentialSupported())) {
      credentialLog.info('OS string encryption unavailable — falling back to prompt')
      return null
    }
    if (!hasRememberedPassword()) return null
    const password = await getRememberedPassword()
    if (password) return password
    credentialLog.warn('Stored credential unreadable — clearing stale blob')
    clearRememberedPassword()
    return null
  },
}

/**
 * Unlocking with a fingerprint or the like isn't supported yet on any system. If the user chooses it, the choice is
 * stored anyway.
 */
export const isBiometricSupported = () => false

export async function pickProvider(): Promise<UnlockProvider> {
  if (isRequireManualUnlockNext()) {
    log.debug('Manual unlock flag set — using prompt provider')
    return promptProvider
  }
  const mode = getUnlockMode()
  if (mode === 'remember_on_device') {
    if (await isRememberedCredentialSupported()) return storedCredentialProvider
    log.info('remember_on_device requested but OS string encryption unavailable — using prompt')
  }
  if (mode === 'biometric') log.info('biometric requested but unsupported — falling back to prompt')
  return promptProvider
}
