import { hasAtMostTokens } from './token-count.ts'

/**
 * The maximum length of a thread's profile, which describes the thread. Many later requests contain it, so it must be
 * short.
 */
export const MAX_THREAD_PROFILE_TOKENS = 500

export function isThreadProfileWithinBudget(profile: string): boolean {
  return hasAtMostTokens(profile, MAX_THREAD_PROFILE_TOKENS)
}

export function validateThreadProfile(profile: string): string {
  const trimmed = profile.trim()
  if (trimmed && isThreadProfileWithinBudget(trimmed)) return trimmed
  throw new Error(`Thread profile must be nonempty and at most ${MAX_THREAD_PROFILE_TOKENS} tokens`)
}
