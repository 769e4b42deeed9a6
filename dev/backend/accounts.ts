/** Manages accounts and sessions. Imitates the API of the hosted service under "/auth/v1". */

import { createHash, randomUUID } from 'node:crypto'
import type { Clock } from './clock.ts'
import { type Database, type RunSql, requireRow } from './database.ts'
import type { Outbox } from './outbox.ts'
import {
  emailConfirmedPage,
  googleSignInPage,
  invalidLinkPage,
  newPasswordLinkSentPage,
  newPasswordPage,
  passwordChangedPage,
  renderReturnToOrvalePage,
} from './pages.ts'
import { hashPassword, isCorrectPassword } from './passwords.ts'
import { type BackendRequest, type BackendResponse, parseJsonObject } from './request.ts'
import { authError, createRandomToken, hashToken, type Sessions, toPublicUser, type UserRow } from './sessions.ts'

interface Dependencies {
  database: Database
  sessions: Sessions
  outbox: Outbox
  clock: Clock
  /** The URL of this backend, for the links in mails. */
  backendUrl: string
  autoConfirmEmails: boolean
}

interface OneTimeCodeOptions {
  purpose: 'confirm' | 'sign-in'
  userId: string
  validSeconds: number
  codeChallenge?: string | null
}

const CONFIRMATION_SECONDS = 24 * 60 * 60
const SIGN_IN_CODE_SECONDS = 5 * 60
const MIN_PASSWORD_LENGTH = 6

export function createAuthHandler({ database, sessions, outbox, clock, backendUrl, autoConfirmEmails }: Dependencies) {
  const routes = new Map<string, (request: BackendRequest) => BackendResponse | Promise<BackendResponse>>([
    ['GET health', () => ({ json: { name: 'Orvale local backend' } })],
    ['POST signup', signUp],
    ['POST resend', resendConfirmation],
    ['GET verify', confirmEmail],
    ['GET new-password', ({ query }) => ({ html: newPasswordPage(query.get('token')) })],
    ['POST new-password', submitNewPasswordForm],
    ['POST token password', signInWithPassword],
    ['POST token refresh_token', refreshSession],
    ['POST token pkce', exchangeSignInCode],
    ['GET authorize', showGoogleSignInPage],
    ['POST authorize', signInWithGoogle],
    ['GET user', getSignedInUser],
    ['POST logout', signOut],
  ])

  return function handleAuthRequest(request: BackendRequest): BackendResponse | Promise<BackendResponse> {
    const grantType = request.query.get('grant_type')
    const pathRoute = `${request.method} ${request.path.join('/')}`
    const route = grantType ? `${pathRoute} ${grantType}` : pathRoute
    const handleRoute = routes.get(route)
    if (!handleRoute) throw authError(404, 'not_found', `The local backend has no "${route}"`)
    return handleRoute(request)
  }

  /**
   * Creates an account. If email addresses must be confirmed, an existing account causes the same response as a new
   * one, so that nobody can find out who has an account.
   */
  async function signUp(request: BackendRequest): Promise<BackendResponse> {
    const { email, password } = readCredentials(request)
    const passwordHash = await hashNewPassword(password)
    return database.transaction(async (runSql) => {
      const now = clock.now()
      const [newUser] = await runSql<UserRow>(
        `insert into auth.users (email, password_hash, created_at, email_confirmed_at) values ($1, $2, $3, $4)
         on conflict do nothing returning *`,
        [email, passwordHash, now, autoConfirmEmails ? now : null],
      )
      if (autoConfirmEmails) {
        if (newUser) return { json: await sessions.create(runSql, newUser) }
        throw authError(422, 'user_already_exists', 'User already registered')
      }
      const user = newUser ?? (await getUserByEmail(runSql, email))
      if (user.email_confirmed_at) {
        // This is an existing account. Respond with invented data that looks like a new one.
        return { json: toPublicUser({ ...user, id: randomUUID(), created_at: now, email_confirmed_at: null }) }
      }
      await sendConfirmation(runSql, user)
      return { json: toPublicUser(user) }
    })
  }

  async function resendConfirmation(request: BackendRequest): Promise<BackendResponse> {
    const { email, type } = parseJsonObject(request)
    if (type !== 'signup') throw authError(400, 'validation_failed', 'Only "signup" mails can be sent again')
    await database.transaction(async (runSql) => {
      const [user] = await runSql<UserRow>('select * from auth.users where email = $1', [parseEmail(email)])
      if (user && !user.email_confirmed_at) await sendConfirmation(runSql, user)
    })
    return { json: {} }
  }

  async function sendConfirmation(runSql: RunSql, user: UserRow) {
    const code = await createOneTimeCode(runSql, {
      purpose: 'confirm',
      userId: user.id,
      validSeconds: CONFIRMATION_SECONDS,
    })
    outbox.send({
      to: user.email,
      subject: 'Confirm your address to start your journal',
      link: `${backendUrl}/auth/v1/verify?type=signup&token=${code}`,
    })
  }

  async function confirmEmail(request: BackendRequest): Promise<BackendResponse> {
    const isConfirmed = await database.transaction(async (runSql) => {
      const code = await redeemOneTimeCode(runSql, 'confirm', request.query.get('token') ?? '')
      if (!code) return false
      await runSql('update auth.users set email_confirmed_at = coalesce(email_confirmed_at, $2) where id = $1', [
        code.user_id,
        clock.now(),
      ])
      return true
    })
    return isConfirmed ? { html: emailConfirmedPage } : { status: 410, html: invalidLinkPage }
  }

  /**
   * Handles the two forms for a forgotten password. The first form asks for an email address. The link in the mail
   * opens the second form, which asks for the new password. For the hosted backend, these forms are on the product's
   * website.
   */
  async function submitNewPasswordForm(request: BackendRequest): Promise<BackendResponse> {
    const form = new URLSearchParams(request.body.toString('utf8'))
    const token = form.get('token')
    if (token) return setNewPassword(token, form.get('password') ?? '')
    await sendNewPasswordLink(parseEmail(form.get('email')))
    return { html: newPasswordLinkSentPage }
  }

  async function setNewPassword(token: string, password: string): Promise<BackendResponse> {
    const passwordHash = await hashNewPassword(password)
    const isChanged = await database.transaction(async (runSql) => {
      const code = await redeemOneTimeCode(runSql, 'confirm', token)
      if (!code) return false
      await runSql(
        'update auth.users set password_hash = $2, email_confirmed_at = coalesce(email_confirmed_at, $3) where id = $1',
        [code.user_id, passwordHash, clock.now()],
      )
      return true
    })
    return isChanged ? { html: passwordChangedPage } : { status: 410, html: invalidLinkPage }
  }

  async function sendNewPasswordLink(email: string) {
    await database.transaction(async (runSql) => {
      const [user] = await runSql<UserRow>('select * from auth.users where email = $1', [email])
      if (!user) return
      const code = await createOneTimeCode(runSql, {
        purpose: 'confirm',
        userId: user.id,
        validSeconds: CONFIRMATION_SECONDS,
      })
      const link = `${backendUrl}/auth/v1/new-password?token=${code}`
      outbox.send({ to: user.email, subject: 'Choose a new password', link })
    })
  }

  async function signInWithPassword(request: BackendRequest): Promise<BackendResponse> {
    const { email, password } = readCredentials(request)
    const [user] = await database.transaction((runSql) =>
      runSql<UserRow>('select * from auth.users where email = $1', [email]),
    )
    const isCorrect = await isCorrectPassword(password, user?.password_hash ?? null)
    if (!user || !isCorrect) throw authError(400, 'invalid_credentials', 'Invalid login credentials')
    if (!user.email_confirmed_at && !autoConfirmEmails) {
      throw authError(400, 'email_not_confirmed', 'Email not confirmed')
    }
    return { json: await database.transaction((runSql) => sessions.create(runSql, user)) }
  }

  async function refreshSession(request: BackendRequest): Promise<BackendResponse> {
    const { refresh_token: refreshToken } = parseJsonObject(request)
    const session = await database.transaction((runSql) => sessions.refresh(runSql, String(refreshToken)))
    if (!session) throw authError(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used')
    return { json: session }
  }

  /**
   * Exchanges the code of a Google sign-in for a session. A browser has passed the code on, so other programs may know
   * it. Therefore the request must also contain the code verifier, which only the program that began the sign-in knows
   * (PKCE).
   */
  async function exchangeSignInCode(request: BackendRequest): Promise<BackendResponse> {
    const { auth_code: authCode, code_verifier: verifier } = parseJsonObject(request)
    const session = await database.transaction(async (runSql) => {
      const code = await redeemOneTimeCode(runSql, 'sign-in', String(authCode))
      const codeChallenge = createHash('sha256').update(String(verifier)).digest('base64url')
      if (!code || code.code_challenge !== codeChallenge) return null
      const user = requireRow(await runSql<UserRow>('select * from auth.users where id = $1', [code.user_id]))
      return sessions.create(runSql, user)
    })
    if (!session) {
      throw authError(400, 'bad_code_verifier', 'code challenge does not match previously saved code verifier')
    }
    return { json: session }
  }

  function showGoogleSignInPage({ query }: BackendRequest): BackendResponse {
    if (query.get('provider') !== 'google') {
      throw authError(400, 'validation_failed', 'Unsupported provider: provider is not enabled')
    }
    if (query.get('code_challenge_method') !== 's256' || !query.get('code_challenge')) {
      throw authError(400, 'validation_failed', 'The sign-in needs a code challenge of method s256')
    }
    return {
      html: googleSignInPage({
        code_challenge: query.get('code_challenge') ?? '',
        redirect_to: query.get('redirect_to') ?? '',
      }),
    }
  }

  /**
   * Returns a page that opens Orvale with a sign-in code, through an `orvale:` link. With the hosted backend, the
   * product's website at `redirect_to` opens this link.
   *
   * If there is already an account with this email address, but the address was never confirmed, the account's password
   * is deleted, because somebody else may have created the account.
   */
  async function signInWithGoogle(request: BackendRequest): Promise<BackendResponse> {
    const form = new URLSearchParams(request.body.toString('utf8'))
    const email = parseEmail(form.get('email'))
    const code = await database.transaction(async (runSql) => {
      await runSql(
        `insert into auth.users (email, provider, email_confirmed_at, created_at) values ($1, 'google', $2, $2)
         on conflict (email) do update set email_confirmed_at = $2, password_hash = null
         where auth.users.email_confirmed_at is null`,
        [email, clock.now()],
      )
      const user = await getUserByEmail(runSql, email)
      const codeChallenge = form.get('code_challenge')
      return createOneTimeCode(runSql, {
        purpose: 'sign-in',
        userId: user.id,
        validSeconds: SIGN_IN_CODE_SECONDS,
        codeChallenge,
      })
    })
    const redirectUrl = form.get('redirect_to') ?? ''
    const callbackUrl = new URL(URL.canParse(redirectUrl) ? redirectUrl : 'https://orvale.invalid/')
    callbackUrl.searchParams.set('code', code)
    return { html: renderReturnToOrvalePage(`orvale:/${callbackUrl.pathname}${callbackUrl.search}`) }
  }

  async function getSignedInUser(request: BackendRequest): Promise<BackendResponse> {
    return { json: toPublicUser(await database.transaction((runSql) => requireSignedInUser(runSql, request))) }
  }

  async function signOut(request: BackendRequest): Promise<BackendResponse> {
    const scope = request.query.get('scope') ?? 'global'
    if (!['global', 'local', 'others'].includes(scope)) {
      throw authError(400, 'validation_failed', `Unsupported logout scope "${scope}"`)
    }
    await database.transaction(async (runSql) => {
      const user = await requireSignedInUser(runSql, request)
      await runSql(
        `delete from auth.sessions where user_id = $1
         and case $3 when 'local' then id = $2 when 'others' then id <> $2 else true end`,
        [user.id, request.claims.session_id, scope],
      )
    })
    return { status: 204 }
  }

  async function createOneTimeCode(
    runSql: RunSql,
    { purpose, userId, validSeconds, codeChallenge = null }: OneTimeCodeOptions,
  ) {
    const code = createRandomToken()
    const expiresAt = new Date(clock.now().getTime() + validSeconds * 1000)
    await runSql(
      `insert into auth.one_time_codes (code_hash, purpose, user_id, code_challenge, expires_at)
       values ($1, $2, $3, $4, $5)`,
      [hashToken(code), purpose, userId, codeChallenge, expiresAt],
    )
    return code
  }

  /** Deletes a code, so that it can't be used again. Returns null if it doesn't exist or has expired. */
  async function redeemOneTimeCode(runSql: RunSql, purpose: OneTimeCodeOptions['purpose'], code: string) {
    const [deletedCode] = await runSql<{ user_id: string; code_challenge: string | null; expires_at: Date }>(
      'delete from auth.one_time_codes where code_hash = $1 and purpose = $2 returning *',
      [hashToken(code), purpose],
    )
    return deletedCode && deletedCode.expires_at > clock.now() ? deletedCode : null
  }
}

const getUserByEmail = async (runSql: RunSql, email: string) =>
  requireRow(await runSql<UserRow>('select * from auth.users where email = $1', [email]))

/** Returns the user of the request's access token. Throws if the token is missing or its session has ended. */
export async function requireSignedInUser(runSql: RunSql, { claims }: BackendRequest): Promise<UserRow> {
  if (claims.role === 'anon') throw authError(401, 'no_authorization', 'This endpoint requires a valid Bearer token')
  const [user] = await runSql<UserRow>(
    'select u.* from auth.users u join auth.sessions s on s.user_id = u.id where u.id = $1 and s.id = $2',
    [claims.sub, claims.session_id],
  )
  if (!user) throw authError(403, 'session_not_found', 'Session from session_id claim in JWT does not exist')
  return user
}

function hashNewPassword(password: string): Promise<string> {
  if (password.length < MIN_PASSWORD_LENGTH) {
    throw authError(422, 'weak_password', `Password should be at least ${MIN_PASSWORD_LENGTH} characters.`)
  }
  return hashPassword(password)
}

function readCredentials(request: BackendRequest) {
  const { email, password } = parseJsonObject(request)
  if (typeof password !== 'string') throw authError(400, 'validation_failed', 'A password is required')
  return { email: parseEmail(email), password }
}

function parseEmail(input: unknown): string {
  const email = typeof input === 'string' ? input.trim().toLowerCase() : ''
  const isValid = /^[^\s@]+@[^\s@]+$/.test(email)
  if (!isValid) throw authError(400, 'validation_failed', 'Unable to validate email address: invalid format')
  return email
}
