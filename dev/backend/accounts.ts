import { createHash, randomUUID } from 'node:crypto'
import type { Clock } from './clock.ts'
import { type Database, onlyRow, type Run } from './database.ts'
import { type Answer, jsonBody, type Request } from './exchange.ts'
import type { Outbox } from './mails.ts'
import {
  backToOrvalePage,
  confirmedPage,
  deadLinkPage,
  googlePage,
  newPasswordLinkPage,
  newPasswordPage,
  passwordReplacedPage,
} from './pages.ts'
import { hashPassword, isPassword } from './passwords.ts'
import { authRefusal, hashCode, newCode, publicUser, type Sessions, type UserRow } from './sessions.ts'

/** Signing up, in and out, as the hosted service answers it under "/auth/v1". */

interface Surroundings {
  database: Database
  sessions: Sessions
  outbox: Outbox
  clock: Clock
  /** For the links in mails. */
  backendUrl: string
  confirmsAtOnce: boolean
}

interface NewCode {
  purpose: 'confirm' | 'sign-in'
  userId: string
  seconds: number
  challenge?: string | null
}

const CONFIRMATION_SECONDS = 24 * 60 * 60
const SIGN_IN_CODE_SECONDS = 5 * 60
const SHORTEST_PASSWORD = 6

export function createAccounts({ database, sessions, outbox, clock, backendUrl, confirmsAtOnce }: Surroundings) {
  const routes = new Map<string, (request: Request) => Answer | Promise<Answer>>([
    ['GET health', () => ({ json: { name: 'Orvale local backend' } })],
    ['POST signup', signUp],
    ['POST resend', resendConfirmation],
    ['GET verify', confirmAddress],
    ['GET new-password', ({ query }) => ({ html: newPasswordPage(query.get('token')) })],
    ['POST new-password', replacePassword],
    ['POST token password', signInWithPassword],
    ['POST token refresh_token', refreshSession],
    ['POST token pkce', exchangeCode],
    ['GET authorize', askForGoogleAccount],
    ['POST authorize', signInWithGoogle],
    ['GET user', describeUser],
    ['POST logout', signOut],
  ])

  return function answerAccounts(request: Request): Answer | Promise<Answer> {
    const grant = request.query.get('grant_type')
    const name = `${request.method} ${request.path.join('/')}${grant ? ` ${grant}` : ''}`
    const route = routes.get(name)
    if (!route) throw authRefusal(404, 'not_found', `The local backend has no "${name}"`)
    return route(request)
  }

  /** Where mails confirm an address, it answers alike for new and known ones: nobody can find out who keeps a journal. */
  async function signUp(request: Request): Promise<Answer> {
    const { email, password } = credentials(request)
    const passwordHash = await hashNewPassword(password)
    return database.transaction(async (run) => {
      const now = clock.date()
      const [created] = await run<UserRow>(
        `insert into auth.users (email, password_hash, created_at, email_confirmed_at) values ($1, $2, $3, $4)
         on conflict do nothing returning *`,
        [email, passwordHash, now, confirmsAtOnce ? now : null],
      )
      if (confirmsAtOnce) {
        if (created) return { json: await sessions.open(run, created) }
        throw authRefusal(422, 'user_already_exists', 'User already registered')
      }
      const user = created ?? (await userByEmail(run, email))
      if (user.email_confirmed_at) {
        return { json: publicUser({ ...user, id: randomUUID(), created_at: now, email_confirmed_at: null }) }
      }
      await sendConfirmation(run, user)
      return { json: publicUser(user) }
    })
  }

  async function resendConfirmation(request: Request): Promise<Answer> {
    const { email, type } = jsonBody(request)
    if (type !== 'signup') throw authRefusal(400, 'validation_failed', 'Only "signup" mails can be sent again')
    await database.transaction(async (run) => {
      const [user] = await run<UserRow>('select * from auth.users where email = $1', [normalEmail(email)])
      if (user && !user.email_confirmed_at) await sendConfirmation(run, user)
    })
    return { json: {} }
  }

  async function sendConfirmation(run: Run, user: UserRow) {
    const code = await issueCode(run, { purpose: 'confirm', userId: user.id, seconds: CONFIRMATION_SECONDS })
    outbox.send({
      to: user.email,
      subject: 'Confirm your address to start your journal',
      link: `${backendUrl}/auth/v1/verify?type=signup&token=${code}`,
    })
  }

  async function confirmAddress(request: Request): Promise<Answer> {
    const confirmed = await database.transaction(async (run) => {
      const code = await redeemCode(run, 'confirm', request.query.get('token') ?? '')
      if (!code) return false
      await run('update auth.users set email_confirmed_at = coalesce(email_confirmed_at, $2) where id = $1', [
        code.user_id,
        clock.date(),
      ])
      return true
    })
    return confirmed ? { html: confirmedPage } : { status: 410, html: deadLinkPage }
  }

  /** What the website would do for a forgotten one: whoever can follow a mailed link may choose another. */
  async function replacePassword(request: Request): Promise<Answer> {
    const form = new URLSearchParams(request.body.toString('utf8'))
    const token = form.get('token')
    if (!token) {
      await mailNewPasswordLink(normalEmail(form.get('email')))
      return { html: newPasswordLinkPage }
    }
    const passwordHash = await hashNewPassword(form.get('password') ?? '')
    const isReplaced = await database.transaction(async (run) => {
      const code = await redeemCode(run, 'confirm', token)
      if (!code) return false
      await run(
        'update auth.users set password_hash = $2, email_confirmed_at = coalesce(email_confirmed_at, $3) where id = $1',
        [code.user_id, passwordHash, clock.date()],
      )
      return true
    })
    return isReplaced ? { html: passwordReplacedPage } : { status: 410, html: deadLinkPage }
  }

  async function mailNewPasswordLink(email: string) {
    await database.transaction(async (run) => {
      const [user] = await run<UserRow>('select * from auth.users where email = $1', [email])
      if (!user) return
      const code = await issueCode(run, { purpose: 'confirm', userId: user.id, seconds: CONFIRMATION_SECONDS })
      const link = `${backendUrl}/auth/v1/new-password?token=${code}`
      outbox.send({ to: user.email, subject: 'Choose a new password', link })
    })
  }

  async function signInWithPassword(request: Request): Promise<Answer> {
    const { email, password } = credentials(request)
    const [user] = await database.transaction((run) =>
      run<UserRow>('select * from auth.users where email = $1', [email]),
    )
    if (!(await isPassword(password, user?.password_hash ?? null)) || !user) {
      throw authRefusal(400, 'invalid_credentials', 'Invalid login credentials')
    }
    if (!user.email_confirmed_at && !confirmsAtOnce)
      throw authRefusal(400, 'email_not_confirmed', 'Email not confirmed')
    return { json: await database.transaction((run) => sessions.open(run, user)) }
  }

  async function refreshSession(request: Request): Promise<Answer> {
    const { refresh_token: refreshToken } = jsonBody(request)
    const session = await database.transaction((run) => sessions.refresh(run, String(refreshToken)))
    if (!session) throw authRefusal(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used')
    return { json: session }
  }

  /** The code travelled through a browser; only who began the sign-in knows the verifier behind its challenge. */
  async function exchangeCode(request: Request): Promise<Answer> {
    const { auth_code: authCode, code_verifier: verifier } = jsonBody(request)
    const session = await database.transaction(async (run) => {
      const code = await redeemCode(run, 'sign-in', String(authCode))
      const challenge = createHash('sha256').update(String(verifier)).digest('base64url')
      if (!code || code.code_challenge !== challenge) return null
      const user = onlyRow(await run<UserRow>('select * from auth.users where id = $1', [code.user_id]))
      return sessions.open(run, user)
    })
    if (!session) {
      throw authRefusal(400, 'bad_code_verifier', 'code challenge does not match previously saved code verifier')
    }
    return { json: session }
  }

  function askForGoogleAccount({ query }: Request): Answer {
    if (query.get('provider') !== 'google') {
      throw authRefusal(400, 'validation_failed', 'Unsupported provider: provider is not enabled')
    }
    if (query.get('code_challenge_method') !== 's256' || !query.get('code_challenge')) {
      throw authRefusal(400, 'validation_failed', 'The sign-in needs a code challenge of method s256')
    }
    return {
      html: googlePage({
        code_challenge: query.get('code_challenge') ?? '',
        redirect_to: query.get('redirect_to') ?? '',
      }),
    }
  }

  /**
   * The website would hand its address on to the application, so the path and query of the redirect stay as they are.
   * A password that was set before the address was confirmed may be a stranger's, so it goes.
   */
  async function signInWithGoogle(request: Request): Promise<Answer> {
    const form = new URLSearchParams(request.body.toString('utf8'))
    const email = normalEmail(form.get('email'))
    const code = await database.transaction(async (run) => {
      await run(
        `insert into auth.users (email, provider, email_confirmed_at, created_at) values ($1, 'google', $2, $2)
         on conflict (email) do update set email_confirmed_at = $2, password_hash = null
         where auth.users.email_confirmed_at is null`,
        [email, clock.date()],
      )
      const user = await userByEmail(run, email)
      const challenge = form.get('code_challenge')
      return issueCode(run, { purpose: 'sign-in', userId: user.id, seconds: SIGN_IN_CODE_SECONDS, challenge })
    })
    const redirect = form.get('redirect_to') ?? ''
    const target = new URL(URL.canParse(redirect) ? redirect : 'https://orvale.invalid/')
    target.searchParams.set('code', code)
    return { html: backToOrvalePage(`orvale:/${target.pathname}${target.search}`) }
  }

  async function describeUser(request: Request): Promise<Answer> {
    return { json: publicUser(await database.transaction((run) => signedIn(run, request))) }
  }

  async function signOut(request: Request): Promise<Answer> {
    const scope = request.query.get('scope') ?? 'global'
    if (!['global', 'local', 'others'].includes(scope)) {
      throw authRefusal(400, 'validation_failed', `Unsupported logout scope "${scope}"`)
    }
    await database.transaction(async (run) => {
      const user = await signedIn(run, request)
      await run(
        `delete from auth.sessions where user_id = $1
         and case $3 when 'local' then id = $2 when 'others' then id <> $2 else true end`,
        [user.id, request.claims.session_id, scope],
      )
    })
    return { status: 204 }
  }

  async function issueCode(run: Run, { purpose, userId, seconds, challenge = null }: NewCode) {
    const code = newCode()
    const expiresAt = new Date(clock.date().getTime() + seconds * 1000)
    await run(
      `insert into auth.one_time_codes (code_hash, purpose, user_id, code_challenge, expires_at)
       values ($1, $2, $3, $4, $5)`,
      [hashCode(code), purpose, userId, challenge, expiresAt],
    )
    return code
  }

  async function redeemCode(run: Run, purpose: NewCode['purpose'], code: string) {
    const [found] = await run<{ user_id: string; code_challenge: string | null; expires_at: Date }>(
      'delete from auth.one_time_codes where code_hash = $1 and purpose = $2 returning *',
      [hashCode(code), purpose],
    )
    return found && found.expires_at > clock.date() ? found : null
  }
}

const userByEmail = async (run: Run, email: string) =>
  onlyRow(await run<UserRow>('select * from auth.users where email = $1', [email]))

/** The user of the request's access token, as long as its session has not been ended. */
export async function signedIn(run: Run, { claims }: Request): Promise<UserRow> {
  if (claims.role === 'anon') throw authRefusal(401, 'no_authorization', 'This endpoint requires a valid Bearer token')
  const [user] = await run<UserRow>(
    'select u.* from auth.users u join auth.sessions s on s.user_id = u.id where u.id = $1 and s.id = $2',
    [claims.sub, claims.session_id],
  )
  if (!user) throw authRefusal(403, 'session_not_found', 'Session from session_id claim in JWT does not exist')
  return user
}

function hashNewPassword(password: string): Promise<string> {
  if (password.length >= SHORTEST_PASSWORD) return hashPassword(password)
  throw authRefusal(422, 'weak_password', `Password should be at least ${SHORTEST_PASSWORD} characters.`)
}

function credentials(request: Request) {
  const { email, password } = jsonBody(request)
  if (typeof password !== 'string') throw authRefusal(400, 'validation_failed', 'A password is required')
  return { email: normalEmail(email), password }
}

function normalEmail(email: unknown): string {
  const address = typeof email === 'string' ? email.trim().toLowerCase() : ''
  if (!/^[^\s@]+@[^\s@]+$/.test(address)) {
    throw authRefusal(400, 'validation_failed', 'Unable to validate email address: invalid format')
  }
  return address
}
