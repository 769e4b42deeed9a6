/**
 * The window's one owner of the hosted backend's client. Only here do people sign in and out, and only here are sessions
 * renewed; the main process is handed each access token.
 */

import { AuthClient } from '@supabase/auth-js'
import { getSupabaseConfig, WEBSITE_URL } from '#config/environment.ts'

type BackendClient = InstanceType<typeof AuthClient>

export const backendConfig = { supabase: getSupabaseConfig(), website: { url: WEBSITE_URL } }

/** Where the links in the backend's mails, and a sign-in with Google, lead back to. */
export const CONFIRMED_EMAIL_URL = `${WEBSITE_URL}/auth/confirm-email-success`
export const GOOGLE_RETURN_URL = `${WEBSITE_URL}/auth/callback?next=/home`

const REQUEST_TIMEOUT_MS = 20_000

let client: BackendClient | undefined

/** Its session outlasts a restart, in the page's storage. */
export function getBackendClient(): BackendClient {
  client ??= new AuthClient({
    url: `${backendConfig.supabase.url}/auth/v1`,
    headers: { apikey: backendConfig.supabase.publishableKey },
    storageKey: 'orvale:backend-session',
    // A code in a link is then worth something only to the window that began the sign-in.
    flowType: 'pkce',
    detectSessionInUrl: false,
    // The session bridge starts and stops it.
    autoRefreshToken: false,
    fetch: (input, init) => fetch(input, { ...init, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) }),
  })
  return client
}

/** For the backend's edge functions, which act for the user who calls them. */
export async function getBackendAuthHeaders(): Promise<Record<string, string>> {
  const backend = getBackendClient()
  const { data: claims } = await backend.getClaims()
  const { data } = await backend.getSession()
  if (!claims || !data.session?.access_token) throw new Error('No active session')
  return { 'Content-Type': 'application/json', Authorization: `Bearer ${data.session.access_token}` }
}
