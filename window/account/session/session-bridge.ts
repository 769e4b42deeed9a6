/** Keeps the main process on the backend session that the window holds. */

import type { AuthChangeEvent, Session } from '@supabase/auth-js'
import type { SessionRefreshRequest } from '#shared/bridge/session.ts'
import { errorText } from '#shared/error-text.ts'
import { useAppStore } from '../../state/app-store.ts'
import { getBackendClient } from './backend-client.ts'

export function startAuthSessionBridge(): () => void {
  const backend = getBackendClient()
  const { subscription } = backend.onAuthStateChange((event, session) => {
    reportSession(event, session).catch((error) => console.error('[sessionBridge] Failed to report', event, error))
  }).data
  void backend.startAutoRefresh()
  const stopAnswering = globalThis.session?.onRefreshRequested(answerRefreshRequest)

  return () => {
    subscription.unsubscribe()
    void backend.stopAutoRefresh()
    stopAnswering?.()
  }
}

async function reportSession(event: AuthChangeEvent, session: Session | null): Promise<void> {
  const accessToken = session?.access_token
  switch (event) {
    case 'INITIAL_SESSION':
      await (accessToken ? appState.setSessionValid(true, accessToken) : appState.setSessionValid(false))
      return
    case 'SIGNED_IN':
      if (session && isAnotherAccount(session)) return
      await (accessToken ? appState.setSessionValid(true, accessToken) : appState.setSessionValid(true))
      return
    case 'SIGNED_OUT':
      await appState.setSessionValid(false)
      return
    case 'TOKEN_REFRESHED':
      if (!accessToken) return
      await appState.updateAccessToken(accessToken)
      // After a start without network the session counted as ended.
      await appState.setSessionValid(true)
  }
}

/**
 * Whoever finds out that the wrong account has signed in signs it out at once. Until then the main process must not get
 * its token, or it would send the journal's changes to that account.
 */
function isAnotherAccount({ user }: Session): boolean {
  const { appState: state, user: owner } = useAppStore.getState()
  return state !== 'NO_USER' && owner !== null && owner.id !== user.id
}

/** The main process waits for exactly one answer to each request. */
async function answerRefreshRequest({ requestId }: SessionRefreshRequest): Promise<void> {
  session.sendRefreshResponse({ requestId, ...(await refreshSession()) })
}

async function refreshSession(): Promise<{ accessToken: string; userId: string } | { error: string }> {
  try {
    const { data, error } = await getBackendClient().refreshSession()
    if (error) return { error: error.message }
    if (!data.session?.access_token) return { error: 'No Supabase session available to refresh' }
    return { accessToken: data.session.access_token, userId: data.session.user.id }
  } catch (error) {
    return { error: errorText(error) }
  }
}
