/**
 * The account's row of wrapped keys on the backend, from which a new device builds its cache. It holds nothing that opens
 * the journal without the password or the recovery phrase.
 *
 * Nothing is repeated here: a person waits for each answer, and the callers know what to do without one.
 */

import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { getSupabaseConfig } from '#config/environment.ts'
import {
  assertRemoteCryptoV2,
  type BackendClient,
  createBackendClient,
  requestFailure,
} from '#services/backend/client.ts'
import { looksLikeWrappedKey } from '#services/crypto/envelope.ts'
import { KeyRequestRefused } from './checkpoints.ts'

const REQUEST_TIMEOUT_MS = 15_000

const wrappedKey = z.string().refine(looksLikeWrappedKey)

const userKeysRecord = z.object({
  user_id: z.string(),
  wrapped_dek: wrappedKey,
  /** 16 bytes. */
  salt: z.string().regex(/^[A-Za-z0-9+/]{22}==$/),
  recovery_wrapped_dek: wrappedKey.nullish().default(null),
})
export type UserKeysRecord = z.infer<typeof userKeysRecord>

/** The backend refused a new row, since the account has one. */
export class KeyRowExistsError extends Error {
  override readonly name = 'KeyRowExistsError'
}
const UNIQUE_VIOLATION = '23505'

/** Without a row that fits, or without the right to change it, the backend reports success and changes nothing. */
export class KeysNotUpdatedError extends Error {
  override readonly name = 'KeysNotUpdatedError'
  override readonly message = 'Encryption keys could not be updated'
}

/** Null when the account has no row. Also reads from a backend that doesn't take our envelopes yet. */
export async function fetchUserKeysFromSupabase(userId: string, accessToken: string): Promise<UserKeysRecord | null> {
  const { data, error, status } = await connect(accessToken)
    .from('user_keys')
    .select('user_id, wrapped_dek, salt, recovery_wrapped_dek')
    .eq('user_id', userId)
    .retry(false)
    .maybeSingle()
  if (error) throw requestFailure({ error, status })
  if (!data) return null
  const row = userKeysRecord.safeParse(data)
  // What this device has cached may be all that still opens the journal, so nothing unreadable may take its place.
  if (!row.success || row.data.user_id !== userId) throw new Error('The encryption keys of this account are unreadable')
  return row.data
}

export async function insertUserKeysToSupabase(
  userId: string,
  accessToken: string,
  wrappedDek: string,
  salt: string,
): Promise<void> {
  const client = await connectForWriting(accessToken)
  const { error, status } = await client.from('user_keys').insert({ user_id: userId, wrapped_dek: wrappedDek, salt })
  if (error?.code === UNIQUE_VIOLATION) throw new KeyRowExistsError(error.message)
  if (error) throw requestFailure({ error, status })
}

const MAYBE_CHANGED =
  'The connection was lost before Orvale could confirm this, so the old one may no longer work. Please try again.'

/** `isFirstPhrase`: only while the row holds none, so that one that another device has just made goes on working. */
export async function updateUserKeysInSupabase(
  userId: string,
  accessToken: string,
  changed: Partial<Omit<UserKeysRecord, 'user_id'>>,
  isFirstPhrase = false,
): Promise<void> {
  const client = await connectForWriting(accessToken)
  let update = client.from('user_keys').update(changed).eq('user_id', userId)
  if (isFirstPhrase) update = update.is('recovery_wrapped_dek', null)
  const { data, error, status } = await update.select('user_id')
  if (error) {
    // Perhaps only the answer was lost, and the keys are changed. Then whoever hears of a failure would keep an old phrase
    // that opens nothing any more.
    const row = await fetchUserKeysFromSupabase(userId, accessToken).catch((failure) => {
      throw isFirstPhrase ? failure : new KeyRequestRefused(MAYBE_CHANGED)
    })
    if (row && isDeepStrictEqual({ ...row, ...changed }, row)) return
    throw requestFailure({ error, status })
  }
  if (data.length !== 1) throw new KeysNotUpdatedError()
}

/**
 * Replaces a legacy wrapper only while the row still holds what this device opened, so that a password changed on another
 * device is never undone. False when the row has moved on.
 */
export async function upgradePasswordWrapper(
  userId: string,
  accessToken: string,
  oldWrapped: string,
  salt: string,
  newWrapped: string,
): Promise<boolean> {
  const client = await connectForWriting(accessToken)
  const { data, error, status } = await client
    .from('user_keys')
    .update({ wrapped_dek: newWrapped })
    .match({ user_id: userId, wrapped_dek: oldWrapped, salt })
    .select('user_id')
  if (error) throw requestFailure({ error, status })
  return data.length === 1
}

function connect(accessToken: string): BackendClient {
  return createBackendClient({ ...getSupabaseConfig(), accessToken, timeoutMs: REQUEST_TIMEOUT_MS })
}

async function connectForWriting(accessToken: string): Promise<BackendClient> {
  const client = connect(accessToken)
  await assertRemoteCryptoV2(client)
  return client
}
