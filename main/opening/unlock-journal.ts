import { createLogger } from '#services/logging/logger.ts'
import type { DatabasePreparationResult } from '#shared/database-preparation.ts'
import { recomputeAppState } from '../app-state/app-state.ts'
import { loadUserCache } from '../caches/user-cache.ts'
import { markDatabaseReady } from '../db/connection.ts'
import { readSpellcheckerLanguages } from '../db-ops/settings.ts'
import { errorText } from '../error-text.ts'
import { applySpellcheckerLanguages } from '../window/spelling.ts'
import { runPendingLocalBackfills } from './backfills.ts'
import { prepareDatabaseForUnlock } from './recovery.ts'

const log = createLogger('DatabaseHandlers')

/** From an unlocked key to a usable journal. Every failure is an answer. */
export async function prepareJournal(): Promise<DatabasePreparationResult> {
  try {
    const userId = loadUserCache()?.user_id
    if (!userId) return openFailed('Cannot initialize database - no user cache found')
    const result = await prepareDatabaseForUnlock(userId)
    if (!result.success) return result

    await runPendingLocalBackfills(userId)
    applyStoredSpellcheckerLanguages()
    markDatabaseReady()
    recomputeAppState()
    return result
  } catch (error) {
    return openFailed(error instanceof Error ? error.message : 'Failed to initialize database')
  }
}

function openFailed(error: string): DatabasePreparationResult {
  return { success: false, reason: 'database_open_failed', error, recoveryStarted: false }
}

function applyStoredSpellcheckerLanguages() {
  try {
    applySpellcheckerLanguages(readSpellcheckerLanguages())
  } catch (error) {
    log.warn('Failed to apply spellchecker settings on init', { error: errorText(error) })
  }
}
