/*
 * Answers the page's requests about threads. While the journal is locked, lists are empty, and
 * requests for a single thread fail.
 */
import { getThreadBrowseRows, getThreadsByIdsForGraph } from '../../db-ops/thread-lists.ts'
import {
  getAllThreads,
  getThreadById,
  getThreadDetailById,
  softDeleteThread,
  updateThread,
} from '../../db-ops/threads.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import { threadUpdateSchema } from './schemas.ts'

export function registerThreadsHandlers(): void {
  handleWhenUnlocked('db:threads:getById', getThreadById)
  handleWhenUnlocked('db:threads:getDetailById', getThreadDetailById)
  // Called through a wrapper, so that arguments sent by the page don't reach the function.
  handleWhenUnlocked('db:threads:getAll', { resultWhenLocked: [] }, () => getAllThreads())
  handleWhenUnlocked('db:threads:getBrowseRows', { resultWhenLocked: [] }, () => getThreadBrowseRows())
  // Anything but an array gives an empty list and never reaches the database function.
  handleWhenUnlocked('db:threads:getByIdsForGraph', { resultWhenLocked: [] }, (ids) =>
    Array.isArray(ids) ? getThreadsByIdsForGraph(ids) : [],
  )
  handleWhenUnlocked('db:threads:update', (id, change) =>
    updateThread(id, parseIpcPayload('db:threads:update', threadUpdateSchema, change)),
  )
  handleWhenUnlocked('db:threads:delete', { errorWhenLocked: 'No active user' }, softDeleteThread)
}
