import { getActiveUserId } from '../../db/connection.ts'
import * as lists from '../../db-ops/moment-lists.ts'
import { getMomentByIdForRead, getMomentsByEntryId, softDeleteMoment } from '../../db-ops/moments.ts'
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from '../../db-ops/resurfacing.ts'
import { handle, handleWithJournal, requireActiveUser } from '../../ipc/requests.ts'

export function registerMomentsHandlers(): void {
  handleWithJournal('db:moments:getById', getMomentByIdForRead)
  handleWithJournal('db:moments:getByEntryId', getMomentsByEntryId)
  handle('db:moments:getByThreadIdPage', (threadId, options) =>
    getActiveUserId()
      ? lists.getMomentsByThreadIdPage(threadId, options)
      : { moments: [], nextCursor: null, totalCount: 0 },
  )
  handle('db:moments:getDatesByThreadIdInRange', (threadId, from, to) =>
    getActiveUserId() ? lists.getMomentDatesByThreadIdInRange(threadId, from, to) : [],
  )
  handle('db:moments:getDatesInRange', (from, to) => (getActiveUserId() ? lists.getMomentDatesInRange(from, to) : []))
  handle('db:moments:getAll', (options) =>
    getActiveUserId() ? lists.getAllMoments(options) : { moments: [], nextCursor: null },
  )
  handle('db:moments:getMonthCounts', () => (getActiveUserId() ? lists.getMomentMonthCounts() : []))
  handle('db:moments:getByIdsForGraph', (ids) =>
    getActiveUserId() && Array.isArray(ids) ? lists.getMomentsByIdsForGraph(ids) : [],
  )
  handle('db:moments:getRandomResurface', () => (getActiveUserId() ? getRandomResurfaceMoment() : null))
  handle('db:moments:getRandomByThreadId', (threadId) =>
    getActiveUserId() ? getRandomMomentByThreadId(threadId) : null,
  )
  handle('db:moments:delete', (id) => {
    requireActiveUser()
    return softDeleteMoment(id)
  })
}
