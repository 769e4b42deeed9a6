import { createHash, randomBytes } from 'node:crypto'
import type { AccessTokenSigner } from './access-tokens.ts'
import type { Clock } from './clock.ts'
import { type RunSql, requireRow } from './database.ts'
import { HttpError } from './request.ts'
import type { Switches } from './switches.ts'

export interface UserRow {
  id: string
  email: string
  password_hash: string | null
  provider: string
  email_confirmed_at: Date | null
  created_at: Date
}

/**
 * Creates a refresh token or a one-time code. Tokens are long and random, so it is safe to store a simple hash of them.
 */
export const createRandomToken = () => randomBytes(24).toString('base64url')
export const hashToken = (token: string) => createHash('sha256').update(token).digest('hex')

export const authError = (status: number, error_code: string, msg: string) =>
  new HttpError(status, { code: status, error_code, msg })

/** Seconds for which a replaced refresh token can still be used, because two windows may use it at the same moment. */
const REPLACED_TOKEN_GRACE_SECONDS = 10

/** Creates and refreshes sessions. The results contain the tokens and the user, in the format of the hosted service. */
export interface Sessions {
  create(runSql: RunSql, user: UserRow): Promise<Record<string, unknown>>
  refresh(runSql: RunSql, refreshToken: string): Promise<Record<string, unknown> | null>
}

export function createSessionService(tokenSigner: AccessTokenSigner, clock: Clock, switches: Switches): Sessions {
  async function issueTokens(runSql: RunSql, user: UserRow, sessionId: string) {
    const refreshToken = await createRefreshToken(runSql, sessionId)
    const issuedAt = Math.floor(clock.nowInSeconds())
    const expiresAt = issuedAt + switches.tokenSeconds
    return {
      access_token: tokenSigner.sign({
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
      user: toPublicUser(user),
    }
  }

  return {
    async create(runSql, user) {
      const newSessions = await runSql<{ id: string }>('insert into auth.sessions (user_id) values ($1) returning id', [
        user.id,
      ])
      return issueTokens(runSql, user, requireRow(newSessions).id)
    },

    /**
     * Exchanges a refresh token for new tokens. If the refresh token was replaced more than a few seconds ago, it is
     * probably a stolen copy. In this case, deletes the session and returns null. Throwing an error instead would undo
     * the deletion.
     */
    async refresh(runSql, refreshToken) {
      const hash = hashToken(refreshToken)
      const [found] = await runSql<UserRow & { session_id: string; replaced_at: Date | null }>(
        `select u.*, s.id as session_id, t.replaced_at from auth.refresh_tokens t
         join auth.sessions s on s.id = t.session_id join auth.users u on u.id = s.user_id
         where t.token_hash = $1`,
        [hash],
      )
      if (!found) throw authError(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
      const secondsSinceReplaced = found.replaced_at ? clock.nowInSeconds() - found.replaced_at.getTime() / 1000 : 0
      if (secondsSinceReplaced > REPLACED_TOKEN_GRACE_SECONDS) {
        await runSql('delete from auth.sessions where id = $1', [found.session_id])
        return null
      }
      await runSql('update auth.refresh_tokens set replaced_at = coalesce(replaced_at, $2) where token_hash = $1', [
        hash,
        clock.now(),
      ])
      return issueTokens(runSql, found, found.session_id)
    },
  }
}

async function createRefreshToken(runSql: RunSql, sessionId: string): Promise<string> {
  const token = createRandomToken()
  await runSql('insert into auth.refresh_tokens (token_hash, session_id) values ($1, $2)', [
    hashToken(token),
    sessionId,
  ])
  return token
}

export const toPublicUser = (user: UserRow) => ({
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
