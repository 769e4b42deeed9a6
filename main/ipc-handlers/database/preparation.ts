import { isDatabaseInitialized } from '../../db/connection.ts'
import { prepareJournal } from '../../db/unlock-journal.ts'
import { handle } from '../../ipc/requests.ts'

export function registerDatabaseHandlers(): void {
  handle('db:init', prepareJournal)
  handle('db:isInitialized', isDatabaseInitialized)
}
