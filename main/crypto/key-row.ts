/**
 * Reads and writes the account's encrypted keys on the backend (the table `user_keys`). A new device gets them from
 * there. Nobody can decrypt them without the password or the recovery phrase.
 *
 * Failed requests are not retried, because the user is waiting for the result.
 */

import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { getSupabaseConfig } from '#config/environment.ts'
import {
  assertRemoteCryptoV2,
  type BackendClient,
  createBackendClient,
  toRequestError,
} from '#services/backend/client.ts'
import { hasWrappedKeyFormat } from '#services/crypto/envelope.ts'
import { KeyRequestRefused } from './key-request-checks.ts'

const REQUEST_TIMEOUT_MS = 15_000

const wrappedKey = z.string().refine(hasWrappedKeyFormat)

const userKeysRecord = z.object({
  user_id: z.string(),
  wrapped_dek: wrappedKey,
  /** 16 bytes, as base64 with padding. */
  salt: z.string().regex(/^[A-Za-z0-9+/]{22}==$/),
  recovery_wrapped_dek: wrappedKey.nullish().default(null),
})
export type UserKeysRecord = z.infer<typeof userKeysRecord>

/** Thrown if the backend rejects new keys because the account already has keys. */
export class KeyRowExistsError extends Error {
  override readonly name = 'KeyRowExistsError'
}
const UNIQUE_VIOLATION = '23505'

/**
 * Thrown if the backend hasn't changed the keys. The backend reports success even if the update matches no row, or if
 * the user may not change the row. So the number of changed rows is checked.
 */
export class KeysNotUpdatedError extends Error {
  override readonly name = 'KeysNotUpdatedError'
  override readonly message = 'Encryption keys could not be updated'
}

/**
 * Returns the account's encrypted keys, or null if it has none. Unlike the functions that change the keys, this also
 * works with a backend that doesn't support the current encryption format yet.
 */
export async function fetchUserKeysFromSupabase(userId: string, accessToken: string): Promise<UserKeysRecord | null> {
  const { data, error, status } = await createUserClient(accessToken)
    .from('user_keys')
    .select('user_id, wrapped_dek, salt, recovery_wrapped_dek')
    .eq('user_id', userId)
    .retry(false)
    .maybeSingle()
  if (error) throw toRequestError({ error, status })
  if (!data) return null
  const row = userKeysRecord.safeParse(data)
  // Reject damaged keys. They would replace the ones in the cache, which may be the last that unlock the journal.
  if (!row.success || row.data.user_id !== userId) throw new Error('The encryption keys of this account are unreadable')
  return row.data
}

export async function insertUserKeysToSupabase(
  userId: string,
  accessToken: string,
  wrappedDek: string,
  salt: string,
): Promise<void> {
  const client = await createUserClientForWriting(accessToken)
  const { error, status } = await client.from('user_keys').insert({ user_id: userId, wrapped_dek: wrappedDek, salt })
  if (error?.code === UNIQUE_VIOLATION) throw new KeyRowExistsError(error.message)
  if (error) throw toRequestError({ error, status })
}

export const POSSIBLY_CHANGED_MESSAGE =
  'The connection was lost before Orvale could confirm this, so the old one may no longer work. Please try again.'

/**
 * Changes some of the account's keys. With `isFirstPhrase`, this fails if the account already has a recovery phrase,
 * because the user may have just created that phrase on another device.
 */
export async function updateUserKeysInSupabase(
  userId: string,
  accessToken: string,
  newKeys: Partial<Omit<UserKeysRecord, 'user_id'>>,
  isFirstPhrase = false,
): Promise<void> {
  const client = await createUserClientForWriting(accessToken)
  let update = client.from('user_keys').update(newKeys).eq('user_id', userId)
  if (isFirstPhrase) update = update.is('recovery_wrapped_dek', null)
  const { data, error, status } = await update.select('user_id')
  if (error) {
    // The backend may have stored the new keys even if its response was lost. So read the keys from the backend before
    // reporting an error. Otherwise, the user might keep an old recovery phrase that no longer works.
    const replacesOldKeys = !isFirstPhrase
    const areStored = await areKeysStored(userId, accessToken, newKeys).catch((fetchError) => {
      throw replacesOldKeys ? new KeyRequestRefused(POSSIBLY_CHANGED_MESSAGE) : fetchError
    })
    if (areStored) return
    throw toRequestError({ error, status })
  }
  if (data.length !== 1) throw new KeysNotUpdatedError()
}

async function areKeysStored(
  userId: string,
  accessToken: string,
  keys: Partial<Omit<UserKeysRecord, 'user_id'>>,
): Promise<boolean> {
  const storedKeys = await fetchUserKeysFromSupabase(userId, accessToken)
  return storedKeys !== null && isDeepStrictEqual({ ...storedKeys, ...keys }, storedKeys)
}

/**
 * Replaces the account's encrypted key on the backend by the same key in the current encryption format. If the backend
 * no longer has `oldWrapped`, another device has changed the key. Then nothing is changed, and the result is false.
 */
export async function upgradePasswordWrapper(
  userId: string,
  accessToken: string,
  oldWrapped: string,
  salt: string,
  newWrapped: string,
): Promise<boolean> {
  const client = await createUserClientForWriting(accessToken)
  const { data, error, status } = await client
    .from('user_keys')
    .update({ wrapped_dek: newWrapped })
    .match({ user_id: userId, wrapped_dek: oldWrapped, salt })
    .select('user_id')
  if (error) throw toRequestError({ error, status })
  return data.length === 1
}

function createUserClient(accessToken: string): BackendClient {
  return createBackendClient({ ...getSupabaseConfig(), accessToken, timeoutMs: REQUEST_TIMEOUT_MS })
}

async function createUserClientForWriting(accessToken: string): Promise<BackendClient> {
  const client = createUserClient(accessToken)
  await assertRemoteCryptoV2(client)
  return client
}
