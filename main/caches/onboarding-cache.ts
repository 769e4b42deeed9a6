/** Reads and writes "onboarding-cache.json". It exists only during the onboarding, and contains the current step. */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { createLogger } from '#services/logging/logger.ts'
import { ONBOARDING_STEPS } from '#shared/onboarding.ts'
import { recomputeAppState, setOnboardingUserGetter } from '../app-state/app-state.ts'
import { writeFileAtomically } from '../atomic-file.ts'
import { getOnboardingCachePath } from '../paths.ts'

export interface OnboardingCache {
  /**
   * The current onboarding step, as the window has reported it. Nothing checks that it is one of `ONBOARDING_STEPS`.
   */
  step: string
  user_id: string
  /**
   * Empty after loading if the file has no text here, because a missing email doesn't make the
   * cache invalid.
   */
  email: string
  created_at?: string
}

const log = createLogger('OnboardingCache')

export function initOnboardingCache(): void {
  // Delete an unreadable file, because its onboarding can't be continued.
  const isUnreadable = hasOnboardingCache() && loadOnboardingCache() === null
  // `recursive` also removes a folder at this path, which would count as unreadable too.
  if (isUnreadable) rmSync(getOnboardingCachePath(), { recursive: true, force: true })
  // The getter reads the file at each call, so it needs no update when an onboarding starts or
  // ends.
  setOnboardingUserGetter(() => loadOnboardingCache()?.user_id ?? null)
  log.debug('Onboarding cache module initialized')
}

/**
 * Checks only that the path exists. A damaged file also gives true, while `loadOnboardingCache`
 * returns null for it.
 */
export const hasOnboardingCache = () => existsSync(getOnboardingCachePath())

export function loadOnboardingCache(): OnboardingCache | null {
  if (!hasOnboardingCache()) return null
  try {
    const stored: unknown = JSON.parse(readFileSync(getOnboardingCachePath(), 'utf8'))
    if (!isOnboardingCache(stored)) {
      log.warn('Invalid onboarding cache - missing required fields')
      return null
    }
    log.debug('Onboarding cache loaded', { step: stored.step })
    return { ...stored, email: typeof stored.email === 'string' ? stored.email : '' }
  } catch (error) {
    log.error('Failed to load onboarding cache', { error })
    return null
  }
}

/**
 * `JSON.parse` can return null, which can't be destructured, so an empty object takes its place.
 * Other values without the two fields, such as `[1]`, fail the check in the same way.
 */
function isOnboardingCache(stored: unknown): stored is OnboardingCache {
  const { step, user_id } = (stored ?? {}) as Record<string, unknown>
  return [step, user_id].every((field) => typeof field === 'string' && field !== '')
}

/**
 * The file is written before the app state is recomputed, because the registered getter takes the
 * user from the file.
 */
export function saveOnboardingCache(cache: OnboardingCache): void {
  writeFileAtomically(getOnboardingCachePath(), JSON.stringify(cache, null, 2))
  log.debug('Onboarding cache saved', { step: cache.step })
  recomputeAppState()
}

/**
 * Replaces an earlier cache, so a repeated start goes back to the first step.
 */
export function createOnboardingCache(userId: string, email: string): void {
  saveOnboardingCache({ step: ONBOARDING_STEPS[0], user_id: userId, email, created_at: new Date().toISOString() })
  log.info('Onboarding started')
}

/** Stores the current step. Returns false if no onboarding is in progress. */
export function updateOnboardingStep(step: string): boolean {
  const cache = loadOnboardingCache()
  if (!cache) {
    log.warn('Cannot update onboarding step - no cache exists')
    return false
  }
  // The user and the start time are carried over from the loaded cache.
  saveOnboardingCache({ ...cache, step })
  log.info('Onboarding step updated', { step })
  return true
}

/**
 * Can be called without a cache. Nothing is deleted then, but the app state is still recomputed.
 */
export function completeOnboarding(): void {
  if (hasOnboardingCache()) {
    rmSync(getOnboardingCachePath())
    log.info('Onboarding completed - cache deleted')
  }
  recomputeAppState()
}

export const getCurrentOnboardingStep = () => loadOnboardingCache()?.step ?? null

export function getOnboardingUserInfo(): { user_id: string; email: string } | null {
  const cache = loadOnboardingCache()
  return cache && { user_id: cache.user_id, email: cache.email }
}
