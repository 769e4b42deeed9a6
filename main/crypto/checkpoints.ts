/**
 * What requests that change keys have in common. They wait for the backend and for password keys, and meanwhile the
 * journal may be locked, or another account signed in. So each checks where it stands after every wait, before it changes
 * the cache or installs a key: the key row comes first, then the cache, then the key.
 */

import { BackendUnreachableError } from '#services/backend/client.ts'
import { getAppState, hasSessionEnded } from '../app-state/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getUnlockGeneration } from './unlocked-key.ts'

/** An answer for the person at the window, in these very words. */
export class KeyRequestRefused extends Error {
  override readonly name = 'KeyRequestRefused'
}

export function assertOperationCurrent(generation: number, userId: string): void {
  if (generation !== getUnlockGeneration() || loadUserCache()?.user_id !== userId) {
    throw new Error('Journal operation cancelled')
  }
}

/**
 * What a request begins with. A token that ran out while the computer slept would have the backend refuse everything, and
 * after a start without a connection there is none at all until the window is asked for it.
 */
export async function fetchAccessToken(expectedUserId: string): Promise<string> {
  const session = getSessionTokenService()
  const knowsNobody = !session.getStoredAccessToken() && !session.getUserId()
  if (knowsNobody && !hasSessionEnded()) await session.refresh()
  if (!(await session.getFreshAccessToken())) throw missingToken()
  return requireAccessToken(expectedUserId)
}

/** The token of the window's session, which has to be the account whose keys are about to change. */
export function requireAccessToken(expectedUserId: string): string {
  const session = getSessionTokenService()
  const accessToken = session.getStoredAccessToken()
  if (!accessToken) throw missingToken()
  if (session.getUserId() !== expectedUserId) throw new Error('Authenticated account mismatch')
  return accessToken
}

/** Neither says anything about a password or phrase, since none was tried. */
function missingToken(): Error {
  const canSignIn = hasSessionEnded() && getAppState().capabilities.canUseAuth
  return canSignIn
    ? new KeyRequestRefused('Your session has expired. Please sign in again.')
    : new BackendUnreachableError()
}
