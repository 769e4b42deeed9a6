import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import { loadUserCache, updateUserCache } from '../caches/user-cache.ts'
import { fetchAccessToken, KeyRequestRefused } from './checkpoints.ts'
import { generateRecoveryKeyAndWrap } from './held-key.ts'
import { updateUserKeysInSupabase } from './key-row.ts'

const log = createLogger('CryptoIPC')

export function hasRecoveryKey(): boolean {
  return Boolean(loadUserCache()?.recovery_wrapped_dek)
}

/** Answers the new phrase, which is kept nowhere. An earlier one no longer opens anything. */
export async function createRecoveryKey(): Promise<string> {
  const userId = cachedUser()
  const accessToken = await fetchAccessToken(userId)
  const { recoveryKey, recoveryWrappedDek } = generateRecoveryKeyAndWrap(userId)
  await replaceRecoveryWrapper(userId, accessToken, recoveryWrappedDek)
  return recoveryKey
}

export async function revokeRecoveryKey(): Promise<void> {
  const userId = cachedUser()
  await replaceRecoveryWrapper(userId, await fetchAccessToken(userId), null)
}

async function replaceRecoveryWrapper(userId: string, accessToken: string, recovery_wrapped_dek: string | null) {
  await updateUserKeysInSupabase(userId, accessToken, { recovery_wrapped_dek })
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
