/*
 * Takes the cached user's journal from opening, or restoring, to ready: the local backfills and
 * the stored window settings come in between, and anything thrown on the way becomes a failure
 * result.
 */
import type { DatabasePreparationResult } from '#shared/database-preparation.ts'
import { errorText } from '#shared/error-text.ts'
import { recomputeAppState } from '../app-state/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { forgetReplacedKeys } from '../crypto/key-material.ts'
import { markDatabaseReady } from '../db/connection.ts'
import { applyStoredOwnWords } from '../window/own-words.ts'
import { applyStoredSpellcheckerLanguages } from '../window/stored-languages.ts'
import { runPendingLocalBackfills } from './backfills.ts'
import { prepareDatabaseForUnlock } from './recovery.ts'

/** From an unlocked key to a usable journal. Every failure is an answer. */
export async function prepareJournal(): Promise<DatabasePreparationResult> {
  try {
    const userId = loadUserCache()?.user_id
    if (!userId) return openFailed('Cannot initialize database - no user cache found')
    const result = await prepareDatabaseForUnlock(userId)
    // Pass this failure on unchanged: its `recoveryStarted` can be true after an interrupted
    // restore, while `openFailed` always sets it to false.
    if (!result.success) return result

    await runPendingLocalBackfills(userId)
    applyStoredOwnWords()
    applyStoredSpellcheckerLanguages()
    // Keep this after the awaited backfills. If an earlier step throws, the database is not marked
    // as ready.
    markDatabaseReady()
    forgetReplacedKeys()
    recomputeAppState()
    return result
  } catch (error) {
    return openFailed(errorText(error, 'Failed to initialize database'))
  }
}

function openFailed(error: string): DatabasePreparationResult {
  return { success: false, reason: 'database_open_failed', error, recoveryStarted: false }
}
