/**
 * Opens the journal's database after an unlock, and migrates it. If a migration fails, the database is deleted and
 * restored from the backend, but only if the backend has all its data. A database that can't be opened, or that comes
 * from a newer version of the program, is never replaced.
 */

import { rmSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { getSupabaseConfig } from '#config/environment.ts'
import { createBackendClient } from '#services/backend/client.ts'
import { createLogger } from '#services/logging/logger.ts'
import { preflightPullSchema } from '#services/sync/preflight.ts'
import type { DatabasePreparationFailure, DatabasePreparationResult } from '#shared/database-preparation.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { isUnlocked } from '../crypto/unlocked-key.ts'
import { closeDatabase, initDatabase, isDatabaseOpen } from '../db/connection.ts'
import { getAppDataPath, getDbDir } from '../paths.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { countUnsyncedByTableRaw } from '../sync/sync-store.ts'
import { backUpLocalTexts } from './local-texts.ts'
import {
  type DatabaseRecoveryMarker,
  readDatabaseRecoveryMarker,
  removeDatabaseRecoveryMarker,
  writeDatabaseRecoveryMarker,
} from './recovery-marker.ts'

const JOURNAL_LOCKED_MESSAGE = 'Cannot initialize database - encryption not unlocked'
const OTHER_USER_MESSAGE = 'Database recovery belongs to another cached user'

const log = createLogger('DatabaseRecovery')

let runningPreparation: { userId: string; result: Promise<DatabasePreparationResult> } | null = null

/** Opens the journal of this user. If that is already in progress, returns the same promise. */
export function prepareDatabaseForUnlock(userId: string): Promise<DatabasePreparationResult> {
  if (runningPreparation?.userId === userId) return runningPreparation.result
  if (runningPreparation) {
    const message = 'Database preparation is already active for another user'
    return Promise.resolve(createFailureBeforeRestore('recovery_user_mismatch', message))
  }
  const result = prepareDatabaseForUnlockInternal(userId).finally(() => {
    runningPreparation = null
  })
  runningPreparation = { userId, result }
  return result
}

async function prepareDatabaseForUnlockInternal(userId: string): Promise<DatabasePreparationResult> {
  let marker: DatabaseRecoveryMarker | null
  try {
    marker = readDatabaseRecoveryMarker()
  } catch (error) {
    return createFailureDuringRestore('recovery_marker_invalid', error)
  }
  if (!isUnlocked()) {
    const fail = marker ? createFailureDuringRestore : createFailureBeforeRestore
    return fail('database_open_failed', JOURNAL_LOCKED_MESSAGE)
  }
  if (marker) return continueInterruptedRestore(userId, marker)

  try {
    initDatabase({ preserveConnectionOnMigrationFailure: true })
    return { success: true, restored: false }
  } catch (error) {
    const hasOnlyMigrationFailed = isDatabaseOpen()
    return hasOnlyMigrationFailed
      ? replaceUnmigratableJournal(userId)
      : createFailureBeforeRestore('database_open_failed', error)
  }
}

async function continueInterruptedRestore(
  userId: string,
  marker: DatabaseRecoveryMarker,
): Promise<DatabasePreparationResult> {
  if (marker.userId !== userId) {
    return createFailureDuringRestore('recovery_user_mismatch', OTHER_USER_MESSAGE)
  }
  const { token, failure } = await getTokenAndPreflight(userId, createFailureDuringRestore)
  return failure ?? restoreFromRemote(userId, token)
}

/**
 * Replaces the journal with the backend's copy after a failed migration. Call this while the journal is still open,
 * because it is first checked for unsynced changes. If any check fails, nothing is deleted, and the result contains the
 * reason.
 */
async function replaceUnmigratableJournal(userId: string): Promise<DatabasePreparationResult> {
  const isSyncIdle = getSyncManager()?.hasActiveSyncWorker() === false
  if (!isSyncIdle) {
    return createFailureBeforeRestore('recovery_sync_active', 'Cannot restore while a sync worker is active')
  }
  try {
    const hasUnsyncedRows = Object.values(countUnsyncedByTableRaw()).some((count) => count > 0)
    if (hasUnsyncedRows) {
      return createFailureBeforeRestore(
        'migration_failed_with_unsynced_data',
        'Local changes have not been fully synced',
      )
    }
  } catch (error) {
    return createFailureBeforeRestore('migration_safety_check_failed', error)
  }
  const { token, failure } = await getTokenAndPreflight(userId, createFailureBeforeRestore)
  if (failure) return failure
  try {
    writeDatabaseRecoveryMarker(userId)
  } catch (error) {
    return createFailureBeforeRestore('recovery_marker_write_failed', error)
  }
  return restoreFromRemote(userId, token)
}

/**
 * Checks that the whole journal can be pulled from the backend, and returns the access token for the pull. If the check
 * fails, returns a failure that was created with `fail`.
 */
async function getTokenAndPreflight(
  userId: string,
  fail: typeof createFailureBeforeRestore,
): Promise<{ token: string; failure?: undefined } | { token?: undefined; failure: DatabasePreparationResult }> {
  const session = getSessionTokenService()
  const token = await session.getFreshAccessToken()
  if (!token || session.getUserId() !== userId) {
    const message = 'A fresh authenticated session is required for restoration'
    return { failure: fail('recovery_auth_unavailable', message) }
  }
  try {
    await preflightPullSchema(createBackendClient({ ...getSupabaseConfig(), accessToken: token }), userId)
  } catch (error) {
    return { failure: fail('recovery_preflight_failed', error) }
  }
  // In the meantime, the journal may have been locked, or another user may have signed in. In both cases, return a
  // failure, so that the caller doesn't write the recovery marker. The marker is a file that says that the first user's
  // journal must be restored. It would keep the other user from opening a journal.
  if (!isUnlocked()) return { failure: fail('database_open_failed', JOURNAL_LOCKED_MESSAGE) }
  if (loadUserCache()?.user_id !== userId) return { failure: fail('recovery_user_mismatch', OTHER_USER_MESSAGE) }
  return { token }
}

/**
 * Deletes the journal on this device and pulls it from the backend. If anything fails, the journal stays marked as
 * incomplete, and the next unlock tries again.
 */
async function restoreFromRemote(userId: string, accessToken: string): Promise<DatabasePreparationResult> {
  const syncManager = getSyncManager()
  if (!syncManager) return createFailureDuringRestore('recovery_pull_failed', 'Sync manager is unavailable')
  if (syncManager.hasActiveSyncWorker()) {
    return createFailureDuringRestore('recovery_sync_active', 'Cannot restore while a sync worker is active')
  }
  const restoreLocalTexts = backUpLocalTexts()
  try {
    closeDatabase()
    rmSync(requireSafeDatabaseDirectory(), { recursive: true, force: true })
  } catch (error) {
    return createFailureDuringRestore('recovery_delete_failed', error)
  }
  try {
    initDatabase()
    restoreLocalTexts()
  } catch (error) {
    return createFailureDuringRestore('recovery_migration_failed', error)
  }
  try {
    const result = await syncManager.restoreBeforeUnlock(userId, accessToken)
    if (!result.success || result.outcome !== 'success') {
      throw new Error(result.error ?? 'Remote restoration did not complete for every table')
    }
  } catch (error) {
    return createFailureDuringRestore('recovery_pull_failed', error)
  }
  try {
    removeDatabaseRecoveryMarker()
  } catch (error) {
    return createFailureDuringRestore('recovery_marker_cleanup_failed', error)
  }
  return { success: true, restored: true }
}

/** Returns the folder to delete. Throws an error if it isn't the folder "data" of this program. */
function requireSafeDatabaseDirectory(): string {
  const directory = resolve(getDbDir())
  const isDatabaseDirectory = dirname(directory) === resolve(getAppDataPath()) && basename(directory) === 'data'
  if (!isDatabaseDirectory) throw new Error('Refusing to delete an unexpected database directory')
  return directory
}

/**
 * Logs and returns why the journal can't be opened. Use this before a restore has begun, when nothing on this device
 * has been deleted yet.
 */
function createFailureBeforeRestore(reason: DatabasePreparationFailure, cause: unknown): DatabasePreparationResult {
  return logAndCreateFailure(reason, cause, false)
}

/**
 * Logs and returns why the journal can't be opened. Use this after a restore has begun, when the journal may be
 * incomplete.
 */
function createFailureDuringRestore(reason: DatabasePreparationFailure, cause: unknown): DatabasePreparationResult {
  return logAndCreateFailure(reason, cause, true)
}

function logAndCreateFailure(
  reason: DatabasePreparationFailure,
  cause: unknown,
  recoveryStarted: boolean,
): DatabasePreparationResult {
  const error = getErrorMessage(cause)
  log.error('Database preparation failed', { reason, error, recoveryStarted })
  return { success: false, reason, error, recoveryStarted }
}
