/**
 * Keeps texts that exist only on this device when the journal is replaced by the backend's copy: the user's words for
 * the spellchecker, and messages to the AI that aren't sent yet.
 */

import { LOCAL_TABLE_NAMES } from '#db/migrations/local-tables.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { getDatabase, initDatabase, isDatabaseOpen } from '../db/connection.ts'
import { tableExists } from '../db/schema.ts'
import { insertStoredRow } from '../db-ops/records.ts'

const log = createLogger('DatabaseRecovery')

const TABLES = [...LOCAL_TABLE_NAMES, 'reflection_rewind_state']

/**
 * Reads the local texts into memory. Returns a function that writes them into the new journal. Call it when the new
 * journal is open.
 */
export function backUpLocalTexts(): () => void {
  const localRows: { table: string; row: object }[] = []
  // If an interrupted restore continues after a restart of the program, the journal isn't open yet. Open what is on the
  // disk: a partly restored journal, or still the old one. Even if its migration fails again, its texts can be read.
  if (!isDatabaseOpen()) runAndLogLostTexts(() => initDatabase({ preserveConnectionOnMigrationFailure: true }))
  runAndLogLostTexts(() => {
    const existingTables = TABLES.filter((table) => tableExists(getDatabase(), table))
    for (const table of existingTables) {
      const rows = getDatabase().prepare<[], object>(`select * from ${table}`).all()
      for (const row of rows) localRows.push({ table, row })
    }
  })
  return function restoreLocalTexts() {
    // Write the texts before the pull, so that they aren't lost if it is interrupted. The reflections that they refer
    // to are only pulled afterwards, so foreign keys can't be checked yet.
    getDatabase().pragma('foreign_keys = off')
    for (const { table, row } of localRows) runAndLogLostTexts(() => insertStoredRow(table, row))
    getDatabase().pragma('foreign_keys = on')
  }
}

/** Only logs an error, because the journal must be restored even if its local texts are lost. */
function runAndLogLostTexts(action: () => void) {
  try {
    action()
  } catch (error) {
    log.warn('Local texts could not be kept', { error: getErrorMessage(error) })
  }
}
