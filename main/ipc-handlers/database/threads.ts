import { getThreadBrowseRows, getThreadsByIdsForGraph } from '../../db-ops/thread-lists.ts'
import {
  getAllThreads,
  getThreadById,
  getThreadDetailById,
  softDeleteThread,
  updateThread,
} from '../../db-ops/threads.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle } from '../../ipc/requests.ts'
import { threadUpdateSchema } from './schemas.ts'

export function registerThreadsHandlers(): void {
  handle('db:threads:getById', getThreadById)
  handle('db:threads:getDetailById', getThreadDetailById)
  handle('db:threads:getAll', { locked: [] }, () => getAllThreads())
  handle('db:threads:getBrowseRows', { locked: [] }, () => getThreadBrowseRows())
  handle('db:threads:getByIdsForGraph', { locked: [] }, (ids) =>
    Array.isArray(ids) ? getThreadsByIdsForGraph(ids) : [],
  )
  handle('db:threads:update', (id, change) =>
    updateThread(id, parseIpcPayload('db:threads:update', threadUpdateSchema, change)),
  )
  handle('db:threads:delete', { refusal: 'No active user' }, softDeleteThread)
}
