/**
 * The window's one owner of the hosted backend's client. Only here do people sign in and out, and only here are sessions
 * renewed; the main process is handed each access token.
 */

import { AuthClient } from '@supabase/auth-js'
import { getSupabaseConfig, WEBSITE_URL } from '#config/environment.ts'
import { NO_CONNECTION_MESSAGE, rejectHtmlResponse } from '#shared/no-connection.ts'

/** For so long the library leaves a refresh alone that has just failed. */
const REFRESH_PAUSE_MS = 60_000

class BackendClient extends AuthClient {
  /**
   * A computer often gets the right time together with its line. Where that sets the clock back, the pause would last for
   * hours.
   */
  endOverlongPause(): void {
    const until = this.lastRefreshFailure?.expiresAt ?? 0
    if (until - Date.now() > REFRESH_PAUSE_MS) this.lastRefreshFailure = null
  }
}

export const backendConfig = { supabase: getSupabaseConfig(), website: { url: WEBSITE_URL } }

/** Where the links in the backend's mails, and a sign-in with Google, lead back to. */
export const CONFIRMED_EMAIL_URL = `${WEBSITE_URL}/auth/confirm-email-success`
export const GOOGLE_RETURN_URL = `${WEBSITE_URL}/auth/callback?next=/home`

const REQUEST_TIMEOUT_MS = 20_000
const SESSION_KEY = 'orvale:backend-session'

let client: BackendClient | undefined

/** Its session outlasts a restart, in the page's storage. */
export function getBackendClient(): BackendClient {
  client ??= new BackendClient({
    url: `${backendConfig.supabase.url}/auth/v1`,
    headers: { apikey: backendConfig.supabase.publishableKey },
    storageKey: SESSION_KEY,
    // A code in a link is then worth something only to the window that began the sign-in.
    flowType: 'pkce',
    detectSessionInUrl: false,
    // The session bridge starts and stops it.
    autoRefreshToken: false,
    fetch: fetchAnswer,
  })
  return client
}

/** Its failure is told as it is, and the browser's own words for a missing or silent connection are not for the user. */
export async function fetchWithin(timeoutMs: number, ...[input, init]: Parameters<typeof fetch>): Promise<Response> {
  try {
    return rejectHtmlResponse(await fetch(input, { ...init, signal: AbortSignal.timeout(timeoutMs) }))
  } catch (error) {
    throw new Error(NO_CONNECTION_MESSAGE, { cause: error })
  }
}

/** The library tells of a backend in trouble as "{}", and otherwise treats it like a missing connection. */
async function fetchAnswer(...request: Parameters<typeof fetch>): Promise<Response> {
  const answer = await fetchWithin(REQUEST_TIMEOUT_MS, ...request)
  if (answer.status >= 500) throw new Error(NO_CONNECTION_MESSAGE)
  return answer
}

/** Whether somebody is signed in, also while the token can't be renewed. Once the backend refuses that, nobody is. */
export const hasStoredSession = () => localStorage.getItem(SESSION_KEY) !== null

/**
 * For a session that has ended, or is not that of this device's account. It must be gone from here even when the backend
 * can't be told: at the next start it would be in the owner's place.
 */
export async function dropSession(): Promise<void> {
  const backend = getBackendClient()
  const { error } = await backend.signOut({ scope: 'local' })
  if (!error) return
  localStorage.removeItem(SESSION_KEY)
  await backend.signOut({ scope: 'local' }) // without a session it asks nobody, and only tells the window
}

/** For the backend's edge functions, which act for the user who calls them. */
export async function getBackendAuthHeaders(): Promise<Record<string, string>> {
  const backend = getBackendClient()
  // Whether it has expired is for the backend to say, whose clock may be another.
  const { data: claims } = await backend.getClaims(undefined, { allowExpired: true })
  const { data } = await backend.getSession()
  if (!claims || !data.session?.access_token) throw new Error('No active session')
  return { 'Content-Type': 'application/json', Authorization: `Bearer ${data.session.access_token}` }
}
