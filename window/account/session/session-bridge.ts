/** Keeps the main process on the backend session that the window holds. */

import {
  type AuthChangeEvent,
  type AuthError,
  isAuthApiError,
  isAuthSessionMissingError,
  type Session,
} from '@supabase/auth-js'
import type { SessionRefreshRequest } from '#shared/bridge/session.ts'
import { errorText } from '#shared/error-text.ts'
import { dropSession, getBackendClient, hasStoredSession } from './backend-client.ts'

export function startAuthSessionBridge(): () => void {
  const backend = getBackendClient()
  const { subscription } = backend.onAuthStateChange((event, session) => {
    reportSession(event, session).catch((error) => console.error('[sessionBridge] Failed to report', event, error))
  }).data
  void backend.startAutoRefresh()
  const timer = setInterval(() => backend.endOverlongPause(), 30_000)
  const stopAnswering = globalThis.session?.onRefreshRequested(answerRefreshRequest)

  return () => {
    subscription.unsubscribe()
    void backend.stopAutoRefresh()
    clearInterval(timer)
    stopAnswering?.()
  }
}

/** Whether the session is that of the journal's owner is for the main process to judge. */
async function reportSession(event: AuthChangeEvent, session: Session | null): Promise<void> {
  const accessToken = session?.access_token
  switch (event) {
    case 'INITIAL_SESSION':
      if (accessToken) await reportStoredSession(accessToken)
      else if (!hasStoredSession()) await appState.setSessionValid(false)
      return
    case 'SIGNED_IN':
      await (accessToken ? appState.setSessionValid(true, accessToken) : appState.setSessionValid(true))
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

/** It may be a wrong account's, when the program ended before that could be signed out again. */
async function reportStoredSession(accessToken: string): Promise<void> {
  const { success } = await appState.setSessionValid(true, accessToken)
  if (!success) await dropSession()
}

/** The main process waits for exactly one answer to each request. */
async function answerRefreshRequest({ requestId }: SessionRefreshRequest): Promise<void> {
  session.sendRefreshResponse({ requestId, ...(await refreshSession()) })
}

async function refreshSession(): Promise<{ accessToken: string; userId: string } | { error: string }> {
  try {
    const { data, error } = await getBackendClient().refreshSession()
    // By a clock that is behind, the client would keep for hours what the backend has ended, and nobody could sign in again.
    if (error && isRefusal(error)) await dropSession()
    if (error) return { error: error.message }
    if (!data.session?.access_token) return { error: 'No Supabase session available to refresh' }
    return { accessToken: data.session.access_token, userId: data.session.user.id }
  } catch (error) {
    return { error: errorText(error) }
  }
}

const TOO_MANY_REQUESTS = 429

const isRefusal = (error: AuthError) =>
  isAuthSessionMissingError(error) || (isAuthApiError(error) && error.status !== TOO_MANY_REQUESTS)
