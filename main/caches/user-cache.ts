/**
 * "user-cache.json": who uses this device, with the wrapped key that unlocks the journal offline. It is read
 * afresh each time, so nothing can go stale. When it is damaged, signing in again writes it anew from the backend; the
 * journal beside it stays.
 */

import { existsSync, readFileSync, rmSync } from 'node:fs'
import { createLogger } from '#services/logging/logger.ts'
import { DEFAULT_UNLOCK_MODE, isUnlockMode, type UnlockMode } from '#shared/unlock-modes.ts'
import { recomputeAppState, setUserCacheGetter } from '../app-state/app-state.ts'
import { writeFileAtomically } from '../atomic-file.ts'
import { getAppDataPath, getUserCachePath } from '../paths.ts'

export interface UserCache {
  user_id: string
  email: string
  /** The data-encryption key under the password, as the backend's key row holds it. */
  wrapped_dek: string
  /** Padded base64 of 16 bytes. */
  salt: string
  /** Null without a recovery phrase. */
  recovery_wrapped_dek?: string | null
  cached_at?: string
  unlock_mode?: UnlockMode
  /** The next unlock has to be typed. */
  require_manual_unlock_next?: boolean
  /**
   * Keys that the backend's row has replaced here, until the new ones have opened the journal. Nothing uses them: they are
   * for a repair by hand, should that row ever be wrong.
   */
  replaced_keys?: Pick<UserCache, 'wrapped_dek' | 'salt' | 'recovery_wrapped_dek'>[]
  /** 2 once all stored ciphertext has the current sync format; absent before. */
  sync_crypto_version?: number
}

const log = createLogger('UserCache')
let loadedBefore = false

export function initUserCache(): void {
  setUserCacheGetter(() => {
    const cache = loadUserCache()
    return cache && { id: cache.user_id, email: cache.email }
  })
  log.debug('User cache module initialized')
}

export const hasUserCache = () => existsSync(getUserCachePath())

export function loadUserCache(): UserCache | null {
  if (!hasUserCache()) {
    log.debug('No user cache found')
    return null
  }
  try {
    const stored: unknown = JSON.parse(readFileSync(getUserCachePath(), 'utf8'))
    if (!isUserCache(stored)) {
      log.warn('Invalid user cache - missing required fields')
      return null
    }
    if (!loadedBefore) log.debug('User cache loaded')
    loadedBefore = true
    return {
      ...stored,
      email: typeof stored.email === 'string' ? stored.email : '',
      unlock_mode: isUnlockMode(stored.unlock_mode) ? stored.unlock_mode : DEFAULT_UNLOCK_MODE,
      require_manual_unlock_next: stored.require_manual_unlock_next === true,
    }
  } catch (error) {
    log.error('Failed to load user cache', { error })
    return null
  }
}

function isUserCache(stored: unknown): stored is UserCache {
  const { user_id, wrapped_dek, salt } = (stored ?? {}) as Record<string, unknown>
  return [user_id, wrapped_dek, salt].every((field) => typeof field === 'string' && field !== '')
}

export function saveUserCache(cache: UserCache): void {
  const saved: UserCache = { ...cache, cached_at: new Date().toISOString() }
  writeFileAtomically(getUserCachePath(), JSON.stringify(saved, null, 2))
  log.debug('User cache saved')
  recomputeAppState()
}

/** False when there is no readable cache to change. */
export function updateUserCache(fields: Partial<UserCache>): boolean {
  const cache = loadUserCache()
  if (!cache) {
    log.warn('Cannot update cache - no existing cache found')
    return false
  }
  saveUserCache({ ...cache, ...fields })
  return true
}

export const getUnlockMode = () => loadUserCache()?.unlock_mode ?? DEFAULT_UNLOCK_MODE
export const setUnlockMode = (mode: UnlockMode) => updateUserCache({ unlock_mode: mode })

export const isRequireManualUnlockNext = () => loadUserCache()?.require_manual_unlock_next === true
export const setRequireManualUnlockNext = (required: boolean) =>
  updateUserCache({ require_manual_unlock_next: required })

/** The journal, its attachments, both caches and the remembered password. */
export function clearAllAppData(): void {
  if (!existsSync(getAppDataPath())) return
  rmSync(getAppDataPath(), { recursive: true, force: true })
  log.info('All app data cleared')
}
