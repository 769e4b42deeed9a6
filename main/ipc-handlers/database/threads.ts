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
  handle('db:threads:getAll', { resultWhenLocked: [] }, () => getAllThreads())
  handle('db:threads:getBrowseRows', { resultWhenLocked: [] }, () => getThreadBrowseRows())
  handle('db:threads:getByIdsForGraph', { resultWhenLocked: [] }, (ids) =>
    Array.isArray(ids) ? getThreadsByIdsForGraph(ids) : [],
  )
  handle('db:threads:update', (id, change) =>
    updateThread(id, parseIpcPayload('db:threads:update', threadUpdateSchema, change)),
  )
  handle('db:threads:delete', { errorWhenLocked: 'No active user' }, softDeleteThread)
}
