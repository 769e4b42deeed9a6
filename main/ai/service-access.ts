import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAppState, hasSessionEnded, onAppStateChanged } from '../app-state/app-state.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

/**
 * Milliseconds to wait until the window has renewed the access token. This can take more than a minute: the window
 * pauses for a minute after a failed attempt, and checks only every 30 seconds whether the token must be renewed.
 */
const RENEWAL_TIMEOUT_MS = 120_000

/**
 * Returns an access token for a request that is sent at once, or null if nobody is signed in. Never throws.
 *
 * An expired token is only returned if no new one arrives in time. If the AI service rejects a token twice, all
 * background work is paused.
 */
export async function aiAccessToken(): Promise<string | null> {
  const session = getSessionTokenService()
  const last = session.getStoredAccessToken()
  const fresh = await session.getFreshAccessToken()
  if (fresh || !canRenewToken() || (last && !session.isTokenExpired(last))) return fresh ?? last
  return (await waitForNewToken()) ?? last
}

const canRenewToken = () => !hasSessionEnded() && getAppState().capabilities.canUseAI

/** Waits until the window has renewed the access token. Returns null if that takes too long or becomes impossible. */
function waitForNewToken(): Promise<string | null> {
  return new Promise((resolve) => {
    const settle = (token: string | null) => {
      clearTimeout(timer)
      for (const stop of subscriptions) stop()
      resolve(token)
    }
    const timer = setTimeout(settle, RENEWAL_TIMEOUT_MS, null).unref()
    const subscriptions = [
      getSessionTokenService().onTokenChanged(({ accessToken }) => settle(accessToken)),
      onAppStateChanged(() => canRenewToken() || settle(null)),
    ]
  })
}

/** Returns whether this user's journal is unlocked and the AI service can be reached. */
export function canReachAI(userId: string | null): boolean {
  const { appState, capabilities } = getAppState()
  return userId !== null && getActiveUserId() === userId && appState === 'APP_UNLOCKED' && capabilities.canUseAI
}

/** Returns whether background work of this user may use the AI service now, and store the results. */
export const mayAskAI = (userId: string | null) => !analysisRequestPolicy.blocked && canReachAI(userId)
