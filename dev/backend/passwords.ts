import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'

const SCRYPT_OPTIONS: ScryptOptions = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }
const SALT_BYTES = 16
const HASH_BYTES = 32

const deriveHash = (password: string, salt: Buffer) =>
  new Promise<Buffer>((resolve, reject) => {
    scrypt(password.normalize('NFKC'), salt, HASH_BYTES, SCRYPT_OPTIONS, (error, hash) =>
      error ? reject(error) : resolve(hash),
    )
  })

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES)
  return Buffer.concat([salt, await deriveHash(password, salt)]).toString('base64')
}

/**
 * Returns whether the password is correct. If there is no stored hash, this takes just as long. Otherwise the response
 * time would reveal which email addresses have an account.
 */
export async function isCorrectPassword(password: string, storedHash: string | null): Promise<boolean> {
  const saltAndHash = storedHash ? Buffer.from(storedHash, 'base64') : Buffer.alloc(SALT_BYTES + HASH_BYTES)
  const salt = saltAndHash.subarray(0, SALT_BYTES)
  const correctHash = saltAndHash.subarray(SALT_BYTES)
  const hash = await deriveHash(password, salt)
  return timingSafeEqual(hash, correctHash) && storedHash !== null
}
