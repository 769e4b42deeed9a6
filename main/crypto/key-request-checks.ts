/**
 * Functions that check whether a request may still set up or change encryption keys. Such a request waits for the
 * backend, and in the meantime the user may lock the journal or sign in to another account. So each request must repeat
 * these checks before it changes anything on this device.
 *
 * A request stores the encrypted keys on the backend first, and then in this device's user cache. Only then does it
 * unlock the journal.
 */

import { BackendUnreachableError } from '#services/backend/client.ts'
import { getAppState, hasSessionEnded } from '../app-state/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getUnlockGeneration } from './unlocked-key.ts'

/** An error whose message is shown to the user. */
export class KeyRequestRefused extends Error {
  override readonly name = 'KeyRequestRefused'
}

/**
 * Throws an error if the journal was locked or the user has changed since the operation began. `generation` is what
 * `getUnlockGeneration` returned at that time.
 */
export function assertOperationCurrent(generation: number, userId: string): void {
  const wasLocked = getUnlockGeneration() !== generation
  const hasUserChanged = loadUserCache()?.user_id !== userId
  if (wasLocked || hasUserChanged) throw new Error('Journal operation cancelled')
}

/**
 * Returns a valid access token of this user, or throws an error. Call this at the beginning of a request: the stored
 * token may have expired while the computer was asleep, and after an offline start there is none. In both cases, the
 * function gets a new one from the window.
 */
export async function requireFreshAccessToken(expectedUserId: string): Promise<string> {
  const session = getSessionTokenService()
  const hasNoSession = !session.getStoredAccessToken() && !session.getUserId()
  if (hasNoSession && !hasSessionEnded()) await session.refresh()
  const accessToken = await session.getFreshAccessToken()
  if (!accessToken) throw createMissingTokenError()
  assertSignedInAs(expectedUserId)
  return accessToken
}

/**
 * Throws an error if the user has signed out or signed in to another account. Call this after waiting for the backend.
 */
export function assertSignedInAs(userId: string): void {
  requireAccessToken(userId)
}

/**
 * Returns the stored access token without refreshing it. Throws an error if the user has signed out, so call this again
 * after each wait for the backend.
 */
export function requireAccessToken(expectedUserId: string): string {
  const session = getSessionTokenService()
  const accessToken = session.getStoredAccessToken()
  if (!accessToken) throw createMissingTokenError()
  if (session.getUserId() !== expectedUserId) throw new Error('Authenticated account mismatch')
  return accessToken
}

/**
 * Returns the error for a request without an access token. The message must not sound as if the password or the
 * recovery phrase were wrong, because neither was checked.
 */
function createMissingTokenError(): Error {
  const canSignInAgain = hasSessionEnded() && getAppState().capabilities.canUseAuth
  if (canSignInAgain) return new KeyRequestRefused('Your session has expired. Please sign in again.')
  return new BackendUnreachableError()
}
