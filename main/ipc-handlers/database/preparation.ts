import { isDatabaseInitialized } from '#main/db/connection.ts'
import { prepareJournal } from '#main/db/unlock-journal.ts'
import { handle } from '#main/ipc/requests.ts'

export function registerDatabaseHandlers(): void {
  handle('db:init', prepareJournal)
  handle('db:isInitialized', isDatabaseInitialized)
}
