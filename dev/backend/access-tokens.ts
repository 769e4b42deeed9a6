import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { Clock } from './clock.ts'
import type { Database } from './database.ts'
import type { Claims } from './request.ts'

/** Signs the access tokens (JWTs) of users who have signed in, and verifies them. */
export interface AccessTokenSigner {
  sign(claims: Record<string, unknown>): string
  /** Returns what the token says about its user, or why the token isn't accepted. */
  readClaims(token: string): Claims | 'expired' | 'invalid'
}

const HEADER = Buffer.from(JSON.stringify({ alg: 'HS256', typ: 'JWT' })).toString('base64url')

/**
 * Uses the signing key in the database, or creates it at the first start. With a new key after each restart, all users
 * would have to sign in again.
 */
export async function createAccessTokenSigner(database: Database, clock: Clock): Promise<AccessTokenSigner> {
  const signingKey = await database.transaction(async (runSql) => {
    const [storedKey] = await runSql<{ secret: string }>('select secret from auth.signing_key')
    if (storedKey) return storedKey.secret
    const secret = randomBytes(32).toString('hex')
    await runSql('insert into auth.signing_key values ($1)', [secret])
    return secret
  })
  const computeSignature = (unsignedToken: string) => createHmac('sha256', signingKey).update(unsignedToken).digest()

  return {
    sign(claims) {
      const unsignedToken = `${HEADER}.${Buffer.from(JSON.stringify(claims)).toString('base64url')}`
      return `${unsignedToken}.${computeSignature(unsignedToken).toString('base64url')}`
    },

    readClaims(token) {
      const [header, payload, sentSignature, ...rest] = token.split('.')
      if (header !== HEADER || !payload || !sentSignature || rest.length > 0) return 'invalid'
      if (!isEqual(Buffer.from(sentSignature, 'base64url'), computeSignature(`${header}.${payload}`))) return 'invalid'
      const claims = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'))
      return claims.exp <= clock.nowInSeconds() ? 'expired' : claims
    },
  }
}

const isEqual = (first: Buffer, second: Buffer) => first.length === second.length && timingSafeEqual(first, second)
