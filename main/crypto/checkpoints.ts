/**
 * What requests that change keys have in common. They wait for the backend and for password keys, and meanwhile the
 * journal may be locked, or another account signed in. So each checks where it stands after every wait, before it changes
 * the cache or installs a key: the key row comes first, then the cache, then the key.
 */

import { BackendUnreachableError } from '#services/backend/client.ts'
import { getAppState } from '../app-state/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getUnlockGeneration } from './held-key.ts'

/** An answer for the person at the window, in these very words. */
export class KeyRequestRefused extends Error {
  override readonly name = 'KeyRequestRefused'
}

/** Says nothing about a password or phrase: neither was tried. */
export class NoSessionError extends Error {
  override readonly name = 'NoSessionError'
  constructor() {
    super('No active Supabase session')
  }
}

export function assertOperationCurrent(generation: number, userId: string): void {
  if (generation !== getUnlockGeneration() || loadUserCache()?.user_id !== userId) {
    throw new Error('Journal operation cancelled')
  }
}

/** The token of the window's session, which has to be the account whose keys are about to change. */
export function requireAccessToken(expectedUserId: string): string {
  const session = getSessionTokenService()
  const accessToken = session.getStoredAccessToken()
  // Offline there is no token, though nobody has signed out: what the user has to hear of is the connection.
  if (!accessToken && !getAppState().capabilities.canUseAuth) throw new BackendUnreachableError()
  if (!accessToken) throw new NoSessionError()
  if (session.getUserId() !== expectedUserId) throw new Error('Authenticated account mismatch')
  return accessToken
}
