import * as lists from '../../db-ops/moment-lists.ts'
import { getMomentByIdForRead, getMomentsByEntryId, softDeleteMoment } from '../../db-ops/moments.ts'
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from '../../db-ops/random-moments.ts'
import { handle } from '../../ipc/requests.ts'

export function registerMomentsHandlers(): void {
  handle('db:moments:getById', getMomentByIdForRead)
  handle('db:moments:getByEntryId', getMomentsByEntryId)
  const emptyPage = { moments: [], nextCursor: null, totalCount: 0 }
  handle('db:moments:getByThreadIdPage', { resultWhenLocked: emptyPage }, lists.getMomentsByThreadIdPage)
  handle('db:moments:getDatesByThreadIdInRange', { resultWhenLocked: [] }, lists.getMomentDatesByThreadIdInRange)
  handle('db:moments:getDatesInRange', { resultWhenLocked: [] }, lists.getMomentDatesInRange)
  handle('db:moments:getAll', { resultWhenLocked: { moments: [], nextCursor: null } }, lists.getAllMoments)
  handle('db:moments:getMonthCounts', { resultWhenLocked: [] }, lists.getMomentMonthCounts)
  handle('db:moments:getByIdsForGraph', { resultWhenLocked: [] }, (ids) =>
    Array.isArray(ids) ? lists.getMomentsByIdsForGraph(ids) : [],
  )
  handle('db:moments:getRandomResurface', { resultWhenLocked: null }, getRandomResurfaceMoment)
  handle('db:moments:getRandomByThreadId', { resultWhenLocked: null }, getRandomMomentByThreadId)
  handle('db:moments:delete', { errorWhenLocked: 'No active user' }, softDeleteMoment)
}
