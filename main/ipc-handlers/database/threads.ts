import { getActiveUserId } from '../../db/connection.ts'
import { getThreadBrowseRows, getThreadsByIdsForGraph } from '../../db-ops/thread-lists.ts'
import {
  getAllThreads,
  getThreadById,
  getThreadDetailById,
  softDeleteThread,
  updateThread,
} from '../../db-ops/threads.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle, handleWithJournal, requireActiveUser } from '../../ipc/requests.ts'
import { threadUpdateSchema } from './schemas.ts'

export function registerThreadsHandlers(): void {
  handleWithJournal('db:threads:getById', getThreadById)
  handleWithJournal('db:threads:getDetailById', getThreadDetailById)
  handle('db:threads:getAll', () => (getActiveUserId() ? getAllThreads() : []))
  handle('db:threads:getBrowseRows', () => (getActiveUserId() ? getThreadBrowseRows() : []))
  handle('db:threads:getByIdsForGraph', (ids) =>
    getActiveUserId() && Array.isArray(ids) ? getThreadsByIdsForGraph(ids) : [],
  )
  handleWithJournal('db:threads:update', (id, change) =>
    updateThread(id, parseIpcPayload('db:threads:update', threadUpdateSchema, change)),
  )
  handle('db:threads:delete', (id) => {
    requireActiveUser()
    return softDeleteThread(id)
  })
}
