import { isDatabaseInitialized } from '../../db/connection.ts'
import { handle } from '../../ipc/requests.ts'
import { prepareJournal } from '../../opening/unlock-journal.ts'

export function registerDatabaseHandlers(): void {
  handle('db:init', prepareJournal)
  handle('db:isInitialized', isDatabaseInitialized)
}
