import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import { loadUserCache, updateUserCache } from '../caches/user-cache.ts'
import { fetchAccessToken, KeyRequestRefused } from './checkpoints.ts'
import { fetchExistingKeyMaterial } from './key-material.ts'
import { KeysNotUpdatedError, updateUserKeysInSupabase } from './key-row.ts'
import { generateRecoveryKeyAndWrap } from './unlocked-key.ts'

const log = createLogger('CryptoIPC')

export function hasRecoveryKey(): boolean {
  return Boolean(loadUserCache()?.recovery_wrapped_dek)
}

/**
 * Answers the new phrase, which is kept nowhere. An earlier one no longer opens anything, so a first phrase is refused where
 * another device has made one: somebody may have it on paper.
 */
export async function createRecoveryKey({ isFirst }: { isFirst: boolean }): Promise<string> {
  const userId = cachedUser()
  const accessToken = await fetchAccessToken(userId)
  const { recoveryKey, recoveryWrappedDek } = generateRecoveryKeyAndWrap(userId)
  try {
    await replaceRecoveryWrapper(userId, accessToken, recoveryWrappedDek, isFirst)
  } catch (error) {
    if (!isFirst || !(error instanceof KeysNotUpdatedError)) throw error
    await fetchExistingKeyMaterial()
    if (!hasRecoveryKey()) throw error
    throw new KeyRequestRefused('This account already has a recovery key, perhaps created on another device.')
  }
  return recoveryKey
}

export async function revokeRecoveryKey(): Promise<void> {
  const userId = cachedUser()
  await replaceRecoveryWrapper(userId, await fetchAccessToken(userId), null)
}

async function replaceRecoveryWrapper(
  userId: string,
  accessToken: string,
  recovery_wrapped_dek: string | null,
  isFirst = false,
) {
  await updateUserKeysInSupabase(userId, accessToken, { recovery_wrapped_dek }, isFirst)
  // From here on the phrase before it opens nothing any more. So the new one is told whatever happens: when the session
  // ends at this moment, when the disk is full, and when this device has become somebody else's.
  try {
    if (loadUserCache()?.user_id === userId) updateUserCache({ recovery_wrapped_dek })
  } catch (error) {
    log.warn('The recovery key could not be cached', { error: errorText(error) })
  }
}

function cachedUser(): string {
  const cache = loadUserCache()
  if (!cache) throw new KeyRequestRefused('No local encryption keys')
  return cache.user_id
}
