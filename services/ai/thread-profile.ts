import { hasAtMostTokens } from './token-count.ts'

/** The longest description of a thread that is kept: it goes along with many later questions. */
export const MAX_THREAD_PROFILE_TOKENS = 500

export function isThreadProfileWithinBudget(profile: string): boolean {
  return hasAtMostTokens(profile, MAX_THREAD_PROFILE_TOKENS)
}

/** Answers the profile without blanks around it. */
export function validateThreadProfile(profile: string): string {
  const trimmed = profile.trim()
  if (trimmed && isThreadProfileWithinBudget(trimmed)) return trimmed
  throw new Error(`Thread profile must be nonempty and at most ${MAX_THREAD_PROFILE_TOKENS} tokens`)
}
