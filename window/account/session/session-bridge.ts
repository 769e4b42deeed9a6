/** Tells the main process whether the user is signed in, and sends it each new access token. */

import {
  type AuthChangeEvent,
  type AuthError,
  isAuthApiError,
  isAuthSessionMissingError,
  type Session,
} from '@supabase/auth-js'
import type { SessionRefreshRequest } from '#shared/bridge/session.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { endSession, getBackendClient, hasStoredSession } from './backend-client.ts'

export function startAuthSessionBridge(): () => void {
  const backend = getBackendClient()
  const { subscription } = backend.onAuthStateChange((event, session) => {
    reportSession(event, session).catch((error) => console.error('[sessionBridge] Failed to report', event, error))
  }).data
  void backend.startAutoRefresh()
  const timer = setInterval(() => backend.endOverlongCooldown(), 30_000)
  const stopListening = globalThis.session?.onRefreshRequested(respondToRefreshRequest)

  return () => {
    subscription.unsubscribe()
    void backend.stopAutoRefresh()
    clearInterval(timer)
    stopListening?.()
  }
}

/** Reports a changed session to the main process, which checks whether it belongs to the journal's owner. */
async function reportSession(event: AuthChangeEvent, session: Session | null): Promise<void> {
  const accessToken = session?.access_token
  switch (event) {
    case 'INITIAL_SESSION':
      if (accessToken) await reportStoredSession(accessToken)
      else if (!hasStoredSession()) await appState.setSessionValid(false)
      return
    case 'SIGNED_IN':
      if (accessToken) await appState.setSessionValid(true, accessToken)
      else await appState.setSessionValid(true)
      return
    case 'SIGNED_OUT':
      await appState.setSessionValid(false)
      return
    case 'TOKEN_REFRESHED':
      if (!accessToken) return
      await appState.updateAccessToken(accessToken)
      await reportStoredSession(accessToken)
  }
}

/**
 * Reports a stored session to the main process, and ends the session if it belongs to a user who doesn't own the
 * journal. Such a session can be left over if the program was closed before it could sign that user out.
 */
async function reportStoredSession(accessToken: string): Promise<void> {
  const { success } = await appState.setSessionValid(true, accessToken)
  if (!success) await endSession()
}

/** Refreshes the session for the main process, which waits for exactly one response to each request. */
async function respondToRefreshRequest({ requestId }: SessionRefreshRequest): Promise<void> {
  session.sendRefreshResponse({ requestId, ...(await refreshSession()) })
}

async function refreshSession(): Promise<{ accessToken: string; userId: string } | { error: string }> {
  try {
    const { data, error } = await getBackendClient().refreshSession()
    // End a session that the backend has refused. Otherwise, the sign-in library would keep it until its access token
    // expires, and the user couldn't sign in again until then. That can take hours if the clock of this device is slow.
    if (error && isSessionRefused(error)) await endSession()
    if (error) return { error: error.message }
    if (!data.session?.access_token) return { error: 'No Supabase session available to refresh' }
    return { accessToken: data.session.access_token, userId: data.session.user.id }
  } catch (error) {
    return { error: getErrorMessage(error) }
  }
}

const TOO_MANY_REQUESTS = 429

const isSessionRefused = (error: AuthError) =>
  isAuthSessionMissingError(error) || (isAuthApiError(error) && error.status !== TOO_MANY_REQUESTS)
