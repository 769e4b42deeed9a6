/**
 * What was typed here and lies nowhere else: words for the dictionary, and messages to the AI that were not sent yet. A
 * journal that is pulled anew gets them back.
 */

import { LOCAL_TABLE_NAMES } from '#db/migrations/local-tables.ts'
import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import { getDatabase, initDatabase, isDatabaseOpen } from '../db/connection.ts'
import { tableExists } from '../db/schema.ts'
import { insertStoredRow } from '../db-ops/records.ts'

const log = createLogger('DatabaseRecovery')

const TABLES = [...LOCAL_TABLE_NAMES, 'reflection_rewind_state']

/** Answers how to put them into the next file. */
export function takeLocalTexts(): () => void {
  const taken: { table: string; row: object }[] = []
  // After a restart this is what a broken off pull has left, or still the file that can't be migrated.
  if (!isDatabaseOpen()) attempt(() => initDatabase({ preserveConnectionOnMigrationFailure: true }))
  attempt(() => {
    for (const table of TABLES.filter((table) => tableExists(getDatabase(), table))) {
      for (const row of getDatabase().prepare<[], object>(`select * from ${table}`).all()) taken.push({ table, row })
    }
  })
  return () => {
    // At once, so that they outlast a pull that is broken off again. Their reflections come with it.
    getDatabase().pragma('foreign_keys = off')
    for (const { table, row } of taken) attempt(() => insertStoredRow(table, row))
    getDatabase().pragma('foreign_keys = on')
  }
}

/** Whatever can't be kept, nobody is left without a journal for it. */
function attempt(action: () => void) {
  try {
    action()
  } catch (error) {
    log.warn('Local texts could not be kept', { error: errorText(error) })
  }
}
