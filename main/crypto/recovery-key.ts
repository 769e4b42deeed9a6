import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { loadUserCache, updateUserCache } from '../caches/user-cache.ts'
import { refreshCachedKeys } from './key-material.ts'
import { KeyRequestRefused, requireFreshAccessToken } from './key-request-checks.ts'
import { KeysNotUpdatedError, updateUserKeysInSupabase } from './key-row.ts'
import { generateRecoveryKeyAndWrap } from './unlocked-key.ts'

const log = createLogger('CryptoIPC')

export function hasRecoveryKey(): boolean {
  return Boolean(loadUserCache()?.recovery_wrapped_dek)
}

/**
 * Creates a recovery phrase and returns it. The program doesn't store the phrase, so only the user has it. A previous
 * phrase stops working.
 *
 * With `isFirst`, this fails if the account already has a phrase, because the user may have just created that phrase on
 * another device and written it down.
 */
export async function createRecoveryKey({ isFirst }: { isFirst: boolean }): Promise<string> {
  const userId = requireCachedUserId()
  const accessToken = await requireFreshAccessToken(userId)
  const { recoveryKey, recoveryWrappedDek } = generateRecoveryKeyAndWrap(userId)
  try {
    await storeRecoveryWrapper(userId, accessToken, recoveryWrappedDek, isFirst)
  } catch (error) {
    if (isFirst && error instanceof KeysNotUpdatedError) await assertNoRecoveryKeyOnBackend()
    throw error
  }
  return recoveryKey
}

async function assertNoRecoveryKeyOnBackend(): Promise<void> {
  await refreshCachedKeys()
  if (!hasRecoveryKey()) return
  throw new KeyRequestRefused('This account already has a recovery key, perhaps created on another device.')
}

export async function revokeRecoveryKey(): Promise<void> {
  const userId = requireCachedUserId()
  await storeRecoveryWrapper(userId, await requireFreshAccessToken(userId), null)
}

/**
 * Stores the journal's key, encrypted with a recovery phrase, on the backend and on this device. If
 * `recovery_wrapped_dek` is null, deletes the stored key instead, and the phrase no longer works.
 */
async function storeRecoveryWrapper(
  userId: string,
  accessToken: string,
  recovery_wrapped_dek: string | null,
  isFirst = false,
) {
  await updateUserKeysInSupabase(userId, accessToken, { recovery_wrapped_dek }, isFirst)
  // Don't throw an error if the cache can't be written or belongs to another user by now. The previous phrase no longer
  // works, so the user must see the new one in any case.
  try {
    if (loadUserCache()?.user_id === userId) updateUserCache({ recovery_wrapped_dek })
  } catch (error) {
    log.warn('The recovery key could not be cached', { error: getErrorMessage(error) })
  }
}

function requireCachedUserId(): string {
  const cache = loadUserCache()
  if (!cache) throw new KeyRequestRefused('No local encryption keys')
  return cache.user_id
}
