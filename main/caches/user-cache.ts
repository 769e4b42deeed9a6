/**
 * Reads and writes "user-cache.json": this device's user, with the encrypted key that unlocks the journal offline. The
 * file is read each time it is needed. If it is damaged, the user signs in again, which restores it from the backend.
 * The journal isn't affected.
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
  /** The data-encryption key, encrypted with the password. A copy of the value on the backend. */
  wrapped_dek: string
  /** 16 bytes, as base64 with padding. */
  salt: string
  /** The data-encryption key, encrypted with the recovery phrase. Null if there is no phrase. */
  recovery_wrapped_dek?: string | null
  cached_at?: string
  unlock_mode?: UnlockMode
  /** Whether the next unlock needs a typed password, even if the device remembers it. */
  require_manual_unlock_next?: boolean
  /**
   * Keys that were in this cache until newer keys from the backend replaced them. They are deleted once the newer keys
   * have unlocked the journal. The program never reads the old keys, but they allow a manual repair if the backend's
   * keys were wrong.
   */
  replaced_keys?: Pick<UserCache, 'wrapped_dek' | 'salt' | 'recovery_wrapped_dek'>[]
  /**
   * 2 if all synced data has the current encryption format. The first sync on this device converts older data, and then
   * sets this value.
   */
  sync_crypto_version?: number
}

const log = createLogger('UserCache')
let hasLoggedLoad = false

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
    if (!hasLoggedLoad) log.debug('User cache loaded')
    hasLoggedLoad = true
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

/** Changes some fields of the cache. Returns false if the cache is missing or damaged. */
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

/** Deletes the journal's whole folder, which also contains the attachments, the caches and the remembered password. */
export function clearAllAppData(): void {
  if (!existsSync(getAppDataPath())) return
  rmSync(getAppDataPath(), { recursive: true, force: true })
  log.info('All app data cleared')
}
