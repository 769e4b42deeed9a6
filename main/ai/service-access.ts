import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAppState, hasSessionEnded, onAppStateChanged } from '../app-state/app-state.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

/**
 * How long the window may need for a new token after hours without a connection: for a minute it leaves alone what has just
 * failed, and it tries twice a minute.
 */
const RENEWAL_PATIENCE_MS = 120_000

/**
 * A token for a request that follows at once. One that has run out is only given when there is no better to be had: a service
 * that refuses it twice counts as an outage, which pauses all background work. Null when nobody is signed in. Never rejects.
 */
export async function aiAccessToken(): Promise<string | null> {
  const session = getSessionTokenService()
  const last = session.getStoredAccessToken()
  const fresh = await session.getFreshAccessToken()
  if (fresh || !canBeRenewed() || (last && !session.isTokenExpired(last))) return fresh ?? last
  return (await nextToken()) ?? last
}

const canBeRenewed = () => !hasSessionEnded() && getAppState().capabilities.canUseAI

/** Null when none comes. */
function nextToken(): Promise<string | null> {
  return new Promise((resolve) => {
    const settle = (token: string | null) => {
      clearTimeout(timer)
      for (const stop of subscriptions) stop()
      resolve(token)
    }
    const timer = setTimeout(settle, RENEWAL_PATIENCE_MS, null).unref()
    const subscriptions = [
      getSessionTokenService().onTokenChanged(({ accessToken }) => settle(accessToken)),
      onAppStateChanged(() => canBeRenewed() || settle(null)),
    ]
  })
}

/** Whether this user's journal is open and the service within reach. */
export function canReachAI(userId: string | null): boolean {
  const { appState, capabilities } = getAppState()
  return userId !== null && getActiveUserId() === userId && appState === 'APP_UNLOCKED' && capabilities.canUseAI
}

/** Whether work that nobody waits for may ask the service now, and store what it says. */
export const mayAskAI = (userId: string | null) => !analysisRequestPolicy.blocked && canReachAI(userId)
