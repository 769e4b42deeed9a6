/** The way to the journal, which only the main process can open. */

import type { DatabaseApi } from '#shared/bridge/apis.ts'
import type { DatabasePreparationResult } from '#shared/database-preparation.ts'

export function hasDatabaseApi(): boolean {
  return Boolean(globalThis.database)
}

export function getDatabaseApi(): DatabaseApi {
  if (!hasDatabaseApi()) throw new Error('Database API not available. Is this window running inside the desktop shell?')
  return globalThis.database
}

/** Opens the journal and brings it up to date, once its key is there. */
export function requestDatabaseInit(): Promise<DatabasePreparationResult> {
  return getDatabaseApi().init()
}
