/**
 * The password that this device remembers, encrypted by the operating system's credential store and opaque to us. Without
 * such a store nothing is remembered.
 */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { createLogger } from '#services/logging/logger.ts'
import { decryptText, encryptText, isEncryptionAvailable } from '#shell/credentials.ts'
import { writeFileAtomically } from '../atomic-file.ts'
import { getUnlockMode, loadUserCache } from '../caches/user-cache.ts'
import { getRememberedCredentialPath } from '../paths.ts'

const log = createLogger('RememberedCredential')

export const isRememberedCredentialSupported = isEncryptionAvailable

export const hasRememberedPassword = () => existsSync(getRememberedCredentialPath())

/**
 * False when it could not be stored. The credential store may first ask the user, and meanwhile this device may have
 * been signed out: then a password must not turn up on it again. So the caller names the wrapped key that the password
 * opens, and it is remembered only while that is the one in the cache.
 */
export async function setRememberedPassword(password: string, wrappedDek: string): Promise<boolean> {
  if (!(await isRememberedCredentialSupported())) {
    log.warn('Remembered credential cannot be stored: OS string encryption is unavailable')
    return false
  }
  try {
    const encrypted = await encryptText(password)
    if (loadUserCache()?.wrapped_dek !== wrappedDek) throw new Error('The keys changed meanwhile')
    writeFileAtomically(getRememberedCredentialPath(), encrypted)
    log.debug('Remembered credential stored')
    return true
  } catch (error) {
    log.error('Failed to store remembered credential', { error: String(error) })
    return false
  }
}

/** On a device that remembers it. Whoever chooses to be asked before the credential store has answered has none kept. */
export async function renewRememberedPassword(password: string, wrappedDek: string): Promise<void> {
  const isStored = await setRememberedPassword(password, wrappedDek)
  if (!isStored || getUnlockMode() !== 'remember_on_device') clearRememberedPassword()
}

export async function getRememberedPassword(): Promise<string | null> {
  if (!hasRememberedPassword()) return null
  try {
    return await decryptText(readFileSync(getRememberedCredentialPath()))
  } catch (error) {
    log.warn('Failed to decrypt remembered credential', { error: String(error) })
    return null
  }
}

export function clearRememberedPassword(): void {
  if (!hasRememberedPassword()) return
  try {
    rmSync(getRememberedCredentialPath())
    log.debug('Remembered credential cleared')
  } catch (error) {
    log.error('Failed to clear remembered credential', { error: String(error) })
  }
}
