import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto'

const COST: ScryptOptions = { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }
const SALT_BYTES = 16
const HASH_BYTES = 32

const derive = (password: string, salt: Buffer) =>
  new Promise<Buffer>((resolve, reject) => {
    scrypt(password.normalize('NFKC'), salt, HASH_BYTES, COST, (error, hash) => (error ? reject(error) : resolve(hash)))
  })

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(SALT_BYTES)
  return Buffer.concat([salt, await derive(password, salt)]).toString('base64')
}

/** Without a stored hash it works as long as with one, so that its time does not tell which addresses have an account. */
export async function isPassword(password: string, stored: string | null): Promise<boolean> {
  const bytes = stored ? Buffer.from(stored, 'base64') : Buffer.alloc(SALT_BYTES + HASH_BYTES)
  const hash = await derive(password, bytes.subarray(0, SALT_BYTES))
  return timingSafeEqual(hash, bytes.subarray(SALT_BYTES)) && stored !== null
}
