import type { User } from '@supabase/auth-js'
import { getBackendClient } from './backend-client.ts'

type SignedInUser = Pick<User, 'id' | 'email'>

/**
 * Prepares this device for the user who has just signed in. Downloads the keys of the account, or starts the onboarding
 * if it has none. Data of another account is deleted first.
 */
export async function restoreUserAfterSignIn(user: SignedInUser): Promise<void> {
  const hasJournal = await appState.hasUserCache()
  if (hasJournal) {
    const { user: owner } = await appState.getState()
    const isOwnJournal = owner?.id === user.id
    if (isOwnJournal) return
    // If the key file is damaged, the owner of the journal is unknown. Keep the journal then: it may belong to this
    // user, and nobody else can decrypt it.
    if (owner) throwIfFailed(await appState.clearAllAppData(), 'Failed to clear app data')
  } else {
    await deleteUnfinishedOnboarding()
  }
  await restoreKeysOrStartOnboarding(user)
}

/**
 * Deletes the progress of an unfinished onboarding, which may belong to another user. As long as it is stored, the main
 * process treats that user as the owner of this device. `completeOnboarding` only deletes this progress.
 */
async function deleteUnfinishedOnboarding(): Promise<void> {
  throwIfFailed(await appState.completeOnboarding(), 'Failed to clear app data')
}

async function restoreKeysOrStartOnboarding(user: SignedInUser): Promise<void> {
  const account = { userId: user.id, email: user.email ?? '' }
  const { data } = await getBackendClient().getSession()
  // The main process needs this access token to download the keys. The session bridge sends it as well, but perhaps too
  // late.
  if (data.session?.access_token) await appState.setSessionValid(true, data.session.access_token)

  const restored = await appCrypto.restoreCacheFromRemote(account)
  if ('noKeys' in restored) {
    throwIfFailed(await appState.startOnboarding(account.userId, account.email), 'Failed to start onboarding')
  } else {
    throwIfFailed(restored, 'Failed to restore encryption keys')
  }
}

/**
 * Throws an error if a request to the main process has failed. Use this for requests that return their failure instead
 * of rejecting.
 */
export function throwIfFailed(outcome: { success: boolean; error?: string }, fallback: string): void {
  if (!outcome.success) throw new Error(outcome.error || fallback)
}
