import { isDatabaseInitialized } from '../../db/connection.ts'
import { handleAlways } from '../../ipc/requests.ts'
import { prepareJournal } from '../../opening/prepare-journal.ts'

export function registerDatabaseHandlers(): void {
  handleAlways('db:init', prepareJournal)
  handleAlways('db:isInitialized', isDatabaseInitialized)
}
