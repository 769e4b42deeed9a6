import type { DatabasePreparationResult } from '#shared/database-preparation.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { recomputeAppState } from '../app-state/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { deleteReplacedKeys } from '../crypto/key-material.ts'
import { markDatabaseReady } from '../db/connection.ts'
import { importAndApplyOwnSpellingWords } from '../window/own-words.ts'
import { applyStoredSpellcheckerLanguages } from '../window/stored-languages.ts'
import { runPendingLocalBackfills } from './backfills.ts'
import { prepareDatabaseForUnlock } from './recovery.ts'

/**
 * Opens the journal after the user has unlocked it, and makes it ready for use. Never throws, but returns the error.
 */
export async function prepareJournal(): Promise<DatabasePreparationResult> {
  try {
    const userId = loadUserCache()?.user_id
    if (!userId) return createOpenFailure('Cannot initialize database - no user cache found')
    const result = await prepareDatabaseForUnlock(userId)
    if (!result.success) return result

    await runPendingLocalBackfills(userId)
    importAndApplyOwnSpellingWords()
    applyStoredSpellcheckerLanguages()
    markDatabaseReady()
    deleteReplacedKeys()
    recomputeAppState()
    return result
  } catch (error) {
    return createOpenFailure(getErrorMessage(error, 'Failed to initialize database'))
  }
}

function createOpenFailure(error: string): DatabasePreparationResult {
  return { success: false, reason: 'database_open_failed', error, recoveryStarted: false }
}
