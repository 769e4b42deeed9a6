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
 * Returns an access token for the AI service, or null if nobody is signed in. Call this right before each request.
 * Never throws.
 *
 * If the token has expired, this waits for a new one. Otherwise the AI service could reject the token twice, which
 * pauses all background work.
 */
export async function getAiAccessToken(): Promise<string | null> {
  const session = getSessionTokenService()
  const storedToken = session.getStoredAccessToken()
  const freshToken = await session.getFreshAccessToken()
  if (freshToken) return freshToken
  const isStoredTokenValid = storedToken && !session.isTokenExpired(storedToken)
  if (isStoredTokenValid || !canRenewToken()) return storedToken
  return (await waitForNewToken()) ?? storedToken
}

const canRenewToken = () => !hasSessionEnded() && getAppState().capabilities.canUseAI

/** Waits until the window has renewed the access token. Returns null if that takes too long or becomes impossible. */
function waitForNewToken(): Promise<string | null> {
  return new Promise((resolve) => {
    const finish = (token: string | null) => {
      clearTimeout(timer)
      for (const unsubscribe of subscriptions) unsubscribe()
      resolve(token)
    }
    const timer = setTimeout(finish, RENEWAL_TIMEOUT_MS, null).unref()
    const subscriptions = [
      getSessionTokenService().onTokenChanged(({ accessToken }) => finish(accessToken)),
      onAppStateChanged(() => {
        if (!canRenewToken()) finish(null)
      }),
    ]
  })
}

/** Returns whether this user's journal is unlocked and the AI service can be reached. */
export function isAiAvailable(userId: string | null): boolean {
  const { appState, capabilities } = getAppState()
  const isJournalOpen = userId !== null && getActiveUserId() === userId && appState === 'APP_UNLOCKED'
  return isJournalOpen && capabilities.canUseAI
}

/** Returns whether background work of this user may use the AI service now, and store the results. */
export const isAiAvailableForBackgroundWork = (userId: string | null) =>
  !analysisRequestPolicy.blocked && isAiAvailable(userId)
