/**
 * Makes the local journal usable after an unlock. That is: open the file and migrate it. When a migration fails, the
 * backend's copy can take the place of the file, but only once it is certain that the file holds nothing which the
 * backend lacks. A file that doesn't open at all, or that comes from a newer build, is left alone.
 */

import { rmSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { getSupabaseConfig } from '#config/environment.ts'
import { createBackendClient } from '#services/backend/client.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import type { DatabasePreparationFailure, DatabasePreparationResult } from '#shared/database-preparation.ts'
import { errorText } from '#shared/error-text.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { closeDatabase, initDatabase, isDatabaseOpen } from '../db/connection.ts'
import { getAppDataPath, getDbDir } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { countUnsyncedByTableRaw } from '../sync/sync-store.ts'
import { takeLocalTexts } from './local-texts.ts'
import {
  type DatabaseRecoveryMarker,
  readDatabaseRecoveryMarker,
  removeDatabaseRecoveryMarker,
  writeDatabaseRecoveryMarker,
} from './recovery-marker.ts'

const LOCKED = 'Cannot initialize database - encryption not unlocked'
const ANOTHER_USER = 'Database recovery belongs to another cached user'

const log = createLogger('DatabaseRecovery')

let running: { userId: string; result: Promise<DatabasePreparationResult> } | null = null

/** All who ask for the same user while a preparation runs share it. */
export function prepareDatabaseForUnlock(userId: string): Promise<DatabasePreparationResult> {
  if (running?.userId === userId) return running.result
  if (running) {
    const busy = 'Database preparation is already active for another user'
    return Promise.resolve(failure('recovery_user_mismatch', busy, false))
  }
  const result = prepare(userId).finally(() => {
    running = null
  })
  running = { userId, result }
  return result
}

async function prepare(userId: string): Promise<DatabasePreparationResult> {
  let marker: DatabaseRecoveryMarker | null
  try {
    marker = readDatabaseRecoveryMarker()
  } catch (error) {
    return failure('recovery_marker_invalid', error, true)
  }
  if (!isUnlocked()) return failure('database_open_failed', LOCKED, marker !== null)
  if (marker) return continueRestore(userId, marker)

  try {
    initDatabase({ preserveConnectionOnMigrationFailure: true })
    return { success: true, restored: false }
  } catch (error) {
    if (!isDatabaseOpen()) return failure('database_open_failed', error, false)
    return replaceUnmigratable(userId)
  }
}

/** The file on disk is what an earlier restore left: worth nothing but for its local texts. */
async function continueRestore(userId: string, marker: DatabaseRecoveryMarker): Promise<DatabasePreparationResult> {
  if (marker.userId !== userId) {
    return failure('recovery_user_mismatch', ANOTHER_USER, true)
  }
  const token = await tokenOrFailure(userId, true)
  return typeof token === 'string' ? restoreFromRemote(userId, token) : token
}

/** The half-migrated journal is open. It stays as it is unless every check passes. */
async function replaceUnmigratable(userId: string): Promise<DatabasePreparationResult> {
  if (getSyncManager()?.hasActiveSyncWorker() !== false) {
    return failure('recovery_sync_active', 'Cannot restore while a sync worker is active', false)
  }
  try {
    const unsynced = Object.values(countUnsyncedByTableRaw()).some((count) => count > 0)
    if (unsynced) {
      return failure('migration_failed_with_unsynced_data', 'Local changes have not been fully synced', false)
    }
  } catch (error) {
    return failure('migration_safety_check_failed', error, false)
  }
  const token = await tokenOrFailure(userId, false)
  if (typeof token !== 'string') return token
  try {
    writeDatabaseRecoveryMarker(userId)
  } catch (error) {
    return failure('recovery_marker_write_failed', error, false)
  }
  return restoreFromRemote(userId, token)
}

/** A token with which the user's whole journal can be pulled right now. */
async function tokenOrFailure(userId: string, recoveryStarted: boolean): Promise<string | DatabasePreparationResult> {
  const session = getSessionTokenService()
  const token = await session.getFreshAccessToken()
  if (!token || session.getUserId() !== userId) {
    const signedOut = 'A fresh authenticated session is required for restoration'
    return failure('recovery_auth_unavailable', signedOut, recoveryStarted)
  }
  try {
    await preflightPullSchema(createBackendClient({ ...getSupabaseConfig(), accessToken: token }), userId)
  } catch (error) {
    return failure('recovery_preflight_failed', error, recoveryStarted)
  }
  // Meanwhile the journal may have been locked, or the device have changed hands. Then not even the marker may be written:
  // it would keep the next owner out.
  if (!isUnlocked()) return failure('database_open_failed', LOCKED, recoveryStarted)
  if (loadUserCache()?.user_id !== userId) {
    return failure('recovery_user_mismatch', ANOTHER_USER, recoveryStarted)
  }
  return token
}

/** Deletes the local journal and pulls it anew. Whatever fails, the marker stays and the next unlock tries again. */
async function restoreFromRemote(userId: string, accessToken: string): Promise<DatabasePreparationResult> {
  const syncManager = getSyncManager()
  if (!syncManager) return failure('recovery_pull_failed', 'Sync manager is unavailable', true)
  if (syncManager.hasActiveSyncWorker()) {
    return failure('recovery_sync_active', 'Cannot restore while a sync worker is active', true)
  }
  const putLocalTextsBack = takeLocalTexts()
  try {
    closeDatabase()
    rmSync(requireSafeDatabaseDirectory(), { recursive: true, force: true })
  } catch (error) {
    return failure('recovery_delete_failed', error, true)
  }
  try {
    initDatabase()
    putLocalTextsBack()
  } catch (error) {
    return failure('recovery_migration_failed', error, true)
  }
  try {
    const pulled = await syncManager.restoreBeforeUnlock(userId, accessToken)
    if (!pulled.success || pulled.outcome !== 'success') {
      throw new Error(pulled.error ?? 'Remote restoration did not complete for every table')
    }
  } catch (error) {
    return failure('recovery_pull_failed', error, true)
  }
  try {
    removeDatabaseRecoveryMarker()
  } catch (error) {
    return failure('recovery_marker_cleanup_failed', error, true)
  }
  return { success: true, restored: true }
}

/** What is about to be deleted whole must be exactly the folder "data" of this program. */
function requireSafeDatabaseDirectory(): string {
  const directory = resolve(getDbDir())
  if (dirname(directory) !== resolve(getAppDataPath()) || basename(directory) !== 'data') {
    throw new Error('Refusing to delete an unexpected database directory')
  }
  return directory
}

function failure(
  reason: DatabasePreparationFailure,
  cause: unknown,
  recoveryStarted: boolean,
): DatabasePreparationResult {
  const error = errorText(cause)
  log.error('Database preparation failed', { reason, error, recoveryStarted })
  return { success: false, reason, error, recoveryStarted }
}
