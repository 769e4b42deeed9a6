import { fromBase64 } from '#services/crypto/encoding.ts'
import { deriveKEK, unwrapDEK, wrapDEK } from '#services/crypto/keys.ts'
import { wipe } from '#services/crypto/sodium.ts'

/** The key that a password stands for exists only while `use` runs. */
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

export function wrapForPassword(password: string, salt: string, dek: Buffer, userId: string): Promise<string> {
  return withPasswordKey(password, salt, (kek) => wrapDEK(kek, dek, userId, 'password'))
}

/** The DEK of a cache or key row; fails when the password is wrong. */
export function unwrapWithPassword(
  password: string,
  keys: { user_id: string; wrapped_dek: string; salt: string },
): Promise<Buffer> {
  return withPasswordKey(password, keys.salt, (kek) => unwrapDEK(kek, keys.wrapped_dek, keys.user_id, 'password'))
}
