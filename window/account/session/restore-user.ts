import type { User } from '@supabase/auth-js'
import { getBackendClient } from './backend-client.ts'

type SignedInUser = Pick<User, 'id' | 'email'>

/**
 * Brings the keys of the account that has just signed in to this device, or starts onboarding when it has none yet. What
 * another account left on the device is deleted first.
 */
export async function restoreUserAfterSignIn(user: SignedInUser): Promise<void> {
  if (await appState.hasUserCache()) {
    const { user: owner } = await appState.getState()
    if (owner?.id === user.id) return
    // Nobody knows whose a damaged cache was. The journal stays: it opens for its owner and for nobody else.
    if (owner) throwFailure(await appState.clearAllAppData(), 'Failed to clear app data')
  } else {
    // First steps that were begun here and left, perhaps by somebody else. Until they are gone the device is theirs.
    throwFailure(await appState.completeOnboarding(), 'Failed to clear app data')
  }

  const account = { userId: user.id, email: user.email ?? '' }
  const { data } = await getBackendClient().getSession()
  // The keys are fetched with this token, and the event that also brings it may come later.
  if (data.session?.access_token) await appState.setSessionValid(true, data.session.access_token)

  const restored = await appCrypto.restoreCacheFromRemote(account)
  if ('noKeys' in restored) {
    throwFailure(await appState.startOnboarding(account.userId, account.email), 'Failed to start onboarding')
  } else {
    throwFailure(restored, 'Failed to restore encryption keys')
  }
}

/** For answers of the main process that report their failure instead of rejecting. */
export function throwFailure(outcome: { success: boolean; error?: string }, fallback: string): void {
  if (!outcome.success) throw new Error(outcome.error || fallback)
}
