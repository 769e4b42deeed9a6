import { createHash, randomBytes } from 'node:crypto'
import type { AccessTokens } from './access-tokens.ts'
import type { Clock } from './clock.ts'
import { onlyRow, type Run } from './database.ts'
import { Refusal } from './exchange.ts'
import type { Switches } from './switches.ts'

export interface UserRow {
  id: string
  email: string
  password_hash: string | null
  provider: string
  email_confirmed_at: Date | null
  created_at: Date
}

/** Codes and refresh tokens are stored only as hashes; they are long and random, so a plain hash is enough. */
export const newCode = () => randomBytes(24).toString('base64url')
export const hashCode = (code: string) => createHash('sha256').update(code).digest('hex')

export const authRefusal = (status: number, error_code: string, msg: string) =>
  new Refusal(status, { code: status, error_code, msg })

/** Two windows may refresh at the same moment, so a replaced token stays good for a little while. */
const REUSE_SECONDS = 10

export interface Sessions {
  open(run: Run, user: UserRow): Promise<Record<string, unknown>>
  refresh(run: Run, refreshToken: string): Promise<Record<string, unknown> | null>
}

export function createSessions(tokens: AccessTokens, clock: Clock, switches: Switches): Sessions {
  async function grant(run: Run, user: UserRow, sessionId: string) {
    const refreshToken = newCode()
    await run('insert into auth.refresh_tokens (token_hash, session_id) values ($1, $2)', [
      hashCode(refreshToken),
      sessionId,
    ])
    const issuedAt = Math.floor(clock.seconds())
    const expiresAt = issuedAt + switches.tokenSeconds
    return {
      access_token: tokens.sign({
        sub: user.id,
        aud: 'authenticated',
        role: 'authenticated',
        email: user.email,
        session_id: sessionId,
        iat: issuedAt,
        exp: expiresAt,
      }),
      token_type: 'bearer',
      expires_in: switches.tokenSeconds,
      expires_at: expiresAt,
      refresh_token: refreshToken,
      user: publicUser(user),
    }
  }

  return {
    async open(run, user) {
      const opened = await run<{ id: string }>('insert into auth.sessions (user_id) values ($1) returning id', [
        user.id,
      ])
      return grant(run, user, onlyRow(opened).id)
    },

    /** A token that was replaced long ago has been copied: its session ends, and null tells so after the commit. */
    async refresh(run, refreshToken) {
      const hash = hashCode(refreshToken)
      const [found] = await run<UserRow & { session_id: string; replaced_at: Date | null }>(
        `select u.*, s.id as session_id, t.replaced_at from auth.refresh_tokens t
         join auth.sessions s on s.id = t.session_id join auth.users u on u.id = s.user_id
         where t.token_hash = $1`,
        [hash],
      )
      if (!found) throw authRefusal(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
      if (found.replaced_at && clock.seconds() - found.replaced_at.getTime() / 1000 > REUSE_SECONDS) {
        await run('delete from auth.sessions where id = $1', [found.session_id])
        return null
      }
      await run('update auth.refresh_tokens set replaced_at = coalesce(replaced_at, $2) where token_hash = $1', [
        hash,
        clock.date(),
      ])
      return grant(run, found, found.session_id)
    },
  }
}

export const publicUser = (user: UserRow) => ({
  id: user.id,
  aud: 'authenticated',
  role: 'authenticated',
  email: user.email,
  email_confirmed_at: user.email_confirmed_at ?? undefined,
  app_metadata: { provider: user.provider, providers: [user.provider] },
  user_metadata: {},
  identities: [],
  created_at: user.created_at,
})
