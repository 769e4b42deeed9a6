/** Gives access to the journal's database, which only the main process can open. */

import type { DatabaseApi } from '#shared/bridge/apis.ts'
import type { DatabasePreparationResult } from '#shared/database-preparation.ts'

export function hasDatabaseApi(): boolean {
  return Boolean(globalThis.database)
}

export function getDatabaseApi(): DatabaseApi {
  if (!hasDatabaseApi()) throw new Error('Database API not available. Is this window running inside the desktop shell?')
  return globalThis.database
}

/**
 * Asks the main process to open the journal's database and prepare it for use. Call this after the user has unlocked
 * the journal.
 */
export function requestDatabaseInit(): Promise<DatabasePreparationResult> {
  return getDatabaseApi().init()
}
