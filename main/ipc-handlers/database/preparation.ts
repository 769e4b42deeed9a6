/*
 * Lets the page open the journal and ask whether it is open, both also while it is locked.
 */
import { isDatabaseInitialized } from '../../db/connection.ts'
import { handleEvenWhenLocked } from '../../ipc/requests.ts'
import { prepareJournal } from '../../opening/prepare-journal.ts'

export function registerDatabaseHandlers(): void {
  handleEvenWhenLocked('db:init', prepareJournal)
  handleEvenWhenLocked('db:isInitialized', isDatabaseInitialized)
}
