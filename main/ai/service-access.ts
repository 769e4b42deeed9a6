import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAppState } from '../app-state/app-state.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'

/**
 * A token for a request that follows at once, or the last one when it can't be renewed now: it may still be good. Null when
 * nobody is signed in. Never rejects.
 */
export async function aiAccessToken(): Promise<string | null> {
  const session = getSessionTokenService()
  const last = session.getStoredAccessToken()
  return (await session.getFreshAccessToken()) ?? last
}

/** Whether this user's journal is open and the service within reach. */
export function canReachAI(userId: string | null): boolean {
  const { appState, capabilities } = getAppState()
  return userId !== null && getActiveUserId() === userId && appState === 'APP_UNLOCKED' && capabilities.canUseAI
}

/** Whether work that nobody waits for may ask the service now, and store what it says. */
export const mayAskAI = (userId: string | null) => !analysisRequestPolicy.blocked && canReachAI(userId)
