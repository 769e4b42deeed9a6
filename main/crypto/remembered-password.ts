/**
 * Stores the password on this device if the user wants the journal to unlock automatically. The operating system's
 * credential store encrypts it. On a system without such a store, the password can't be remembered.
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
 * Stores the password. Returns false if that fails. `wrappedDek` is the encrypted key that the password decrypts.
 *
 * The credential store may ask the user for permission first. If the user signs out in the meantime, the password must
 * not be stored. So it is only stored if `wrappedDek` is still in the user cache.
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

/**
 * Replaces the stored password. If the new password can't be stored, or if the user no longer wants this device to
 * remember the password, the stored one is deleted.
 */
export async function updateRememberedPassword(password: string, wrappedDek: string): Promise<void> {
  const isStored = await setRememberedPassword(password, wrappedDek)
  const isStillWanted = getUnlockMode() === 'remember_on_device'
  if (!isStored || !isStillWanted) clearRememberedPassword()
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
