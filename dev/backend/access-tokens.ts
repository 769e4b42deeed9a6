import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { Clock } from './clock.ts'
import type { Database } from './database.ts'
import type { Claims } from './exchange.ts'

/** Signs the access tokens and checks those that come back. */
export interface AccessTokens {
  sign(claims: Record<string, unknown>): string
  read(token: string): Claims | 'expired' | 'invalid'
}

const HEADER = Buffer.from(JSON.stringify({ alg: 'HS256', typ: 'JWT' })).toString('base64url')

/** The key lies in the database, so that a restart signs nobody out. */
export async function openAccessTokens(database: Database, clock: Clock): Promise<AccessTokens> {
  const key = await database.transaction(async (run) => {
    const [stored] = await run<{ secret: string }>('select secret from auth.signing_key')
    if (stored) return stored.secret
    const secret = randomBytes(32).toString('hex')
    await run('insert into auth.signing_key values ($1)', [secret])
    return secret
  })
  const signature = (signed: string) => createHmac('sha256', key).update(signed).digest()

  return {
    sign(claims) {
      const signed = `${HEADER}.${Buffer.from(JSON.stringify(claims)).toString('base64url')}`
      return `${signed}.${signature(signed).toString('base64url')}`
    },

    read(token) {
      const [header, payload, sent, ...rest] = token.split('.')
      if (header !== HEADER || !payload || !sent || rest.length > 0) return 'invalid'
      const received = Buffer.from(sent, 'base64url')
      const expected = signature(`${header}.${payload}`)
      if (received.length !== expected.length || !timingSafeEqual(received, expected)) return 'invalid'
      const claims = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'))
      return claims.exp <= clock.seconds() ? 'expired' : claims
    },
  }
}
