/**
 * When the journal is replaced by the backend's copy, this module keeps the texts that exist only on this device: the
 * user's words for the spellchecker, and messages to the AI that aren't sent yet.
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
 * Reads the texts that exist only on this device into memory, before the journal is replaced by the backend's copy.
 * Returns a function that writes these texts into the new journal. Call that function when the new journal is open.
 */
export function backUpLocalTexts(): () => void {
  const localRows: { table: string; row: object }[] = []
  // When an interrupted restore continues after a restart of the program, the journal isn't open yet. So open the
  // journal that is on the disk, which is either partly restored or still the old one. Its texts can be read even if
  // its migration fails.
  if (!isDatabaseOpen()) runAndLogLostTexts(() => initDatabase({ preserveConnectionOnMigrationFailure: true }))
  runAndLogLostTexts(() => {
    const existingTables = TABLES.filter((table) => tableExists(getDatabase(), table))
    for (const table of existingTables) {
      const rows = getDatabase().prepare<[], object>(`select * from ${table}`).all()
      for (const row of rows) localRows.push({ table, row })
    }
  })
  return function restoreLocalTexts() {
    // Write the texts before the rest of the journal is pulled from the backend, so that they aren't lost if the pull
    // is interrupted. Some of them belong to conversations that are only pulled afterwards, so foreign keys can't be
    // checked yet.
    getDatabase().pragma('foreign_keys = off')
    for (const { table, row } of localRows) runAndLogLostTexts(() => insertStoredRow(table, row))
    getDatabase().pragma('foreign_keys = on')
  }
}

/**
 * Runs the action. If it fails, the error is only logged, because the journal must be restored even if its local texts
 * are lost.
 */
function runAndLogLostTexts(action: () => void) {
  try {
    action()
  } catch (error) {
    log.warn('Local texts could not be kept', { error: getErrorMessage(error) })
  }
}
