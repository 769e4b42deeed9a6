/**
 * The client of the backend's sign-in service. Only the page signs users in and out and refreshes their session. It
 * sends each new access token to the main process.
 */

import { AuthClient } from '@supabase/auth-js'
import { getSupabaseConfig, WEBSITE_URL } from '#config/environment.ts'
import { NO_CONNECTION_MESSAGE, rejectHtmlResponse } from '#shared/no-connection.ts'

/** Milliseconds that the sign-in library waits after a failed session refresh before it tries again. */
const REFRESH_COOLDOWN_MS = 60_000

class BackendClient extends AuthClient {
  /**
   * After a failed session refresh, the library doesn't try again until a stored time. If the computer's clock is then
   * set back, which often happens when it goes online, this pause would last for hours. This method ends a pause that
   * is too long.
   */
  endOverlongCooldown(): void {
    const cooldownEnd = this.lastRefreshFailure?.expiresAt ?? 0
    if (cooldownEnd > Date.now() + REFRESH_COOLDOWN_MS) this.lastRefreshFailure = null
  }
}

export const backendConfig = { supabase: getSupabaseConfig(), website: { url: WEBSITE_URL } }

/** The pages of our website that open after the user has confirmed an email address or signed in with Google. */
export const CONFIRMED_EMAIL_URL = `${WEBSITE_URL}/auth/confirm-email-success`
export const GOOGLE_RETURN_URL = `${WEBSITE_URL}/auth/callback?next=/home`

const REQUEST_TIMEOUT_MS = 20_000
const SESSION_KEY = 'orvale:backend-session'

let client: BackendClient | undefined

/**
 * Returns the client, which is created on first use. It keeps the session in the page's local storage, so the user
 * stays signed in after a restart.
 */
export function getBackendClient(): BackendClient {
  client ??= new BackendClient({
    url: `${backendConfig.supabase.url}/auth/v1`,
    headers: { apikey: backendConfig.supabase.publishableKey },
    storageKey: SESSION_KEY,
    // With PKCE, the code in a sign-in link only works in the program that started the sign-in.
    flowType: 'pkce',
    detectSessionInUrl: false,
    // `startAuthSessionBridge` starts and stops the refresh instead.
    autoRefreshToken: false,
    fetch: fetchForAuthClient,
  })
  return client
}

/**
 * Works like `fetch`, but with a timeout. If the backend can't be reached, throws an error whose message is for the
 * user.
 */
export async function fetchFromBackend(
  timeoutMs: number,
  url: RequestInfo | URL,
  init?: RequestInit,
): Promise<Response> {
  try {
    const response = await fetch(url, { ...init, signal: AbortSignal.timeout(timeoutMs) })
    rejectHtmlResponse(response)
    return response
  } catch (error) {
    throw new Error(NO_CONNECTION_MESSAGE, { cause: error })
  }
}

/**
 * Sends the requests of the auth library. Throws if the backend has an internal error. The library then handles it like
 * a missing connection. Otherwise, it would show "{}" as the error message.
 */
async function fetchForAuthClient(url: RequestInfo | URL, init?: RequestInit): Promise<Response> {
  const response = await fetchFromBackend(REQUEST_TIMEOUT_MS, url, init)
  const isInternalError = response.status >= 500
  if (isInternalError) throw new Error(NO_CONNECTION_MESSAGE)
  return response
}

/**
 * Returns whether the user is signed in. A stored session counts even while the backend can't be reached. When the
 * backend refuses a session, the session is deleted.
 */
export const hasStoredSession = () => localStorage.getItem(SESSION_KEY) !== null

/**
 * Signs out on this device, because the session has ended or belongs to another account than the journal. The session
 * is deleted even if the backend can't be reached. Otherwise, the next start would use it again.
 */
export async function endSession(): Promise<void> {
  const { error } = await getBackendClient().signOut({ scope: 'local' })
  const isSessionDeleted = error === null
  if (!isSessionDeleted) await signOutWithoutBackend()
}

async function signOutWithoutBackend(): Promise<void> {
  localStorage.removeItem(SESSION_KEY)
  // Without a stored session, `signOut` sends no request. It only notifies the page that the user is signed out.
  await getBackendClient().signOut({ scope: 'local' })
}

/** Returns the headers for requests to the backend's edge functions, with the access token of the user. */
export async function getBackendAuthHeaders(): Promise<Record<string, string>> {
  const backend = getBackendClient()
  // Accept an expired token, because the clock of this device may be wrong. The backend checks the time itself.
  const { data: claims } = await backend.getClaims(undefined, { allowExpired: true })
  const isTokenGenuine = Boolean(claims)
  const { data } = await backend.getSession()
  const accessToken = data.session?.access_token
  if (!isTokenGenuine || !accessToken) throw new Error('No active session')
  return { 'Content-Type': 'application/json', Authorization: `Bearer ${accessToken}` }
}
