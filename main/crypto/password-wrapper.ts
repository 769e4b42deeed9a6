import { fromBase64 } from '#services/crypto/encoding.ts'
import { deriveKEK, unwrapDEK, wrapDEK } from '#services/crypto/keys.ts'
import { wipe } from '#services/crypto/sodium.ts'

export async function withPasswordKey<Result>(
  password: string,
  salt: string,
  use: (kek: Buffer) => Result | Promise<Result>,
): Promise<Result> {
  const kek = await deriveKEK(password, fromBase64(salt))
  try {
    return await use(kek)
  } finally {
    wipe(kek)
  }
}

/** Encrypts the data-encryption key with a password. */
export function wrapForPassword(password: string, salt: string, dek: Buffer, userId: string): Promise<string> {
  return withPasswordKey(password, salt, (kek) => wrapDEK(kek, dek, userId, 'password'))
}

/** Decrypts the data-encryption key with a password. Throws an error if the password is wrong. */
export function unwrapDEKWithPassword(
  password: string,
  keys: { user_id: string; wrapped_dek: string; salt: string },
): Promise<Buffer> {
  return withPasswordKey(password, keys.salt, (kek) => unwrapDEK(kek, keys.wrapped_dek, keys.user_id, 'password'))
}
