import * as lists from '../../db-ops/moment-lists.ts'
import { getMomentByIdForRead, getMomentsByEntryId, softDeleteMoment } from '../../db-ops/moments.ts'
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from '../../db-ops/resurfacing.ts'
import { handle } from '../../ipc/requests.ts'

export function registerMomentsHandlers(): void {
  handle('db:moments:getById', getMomentByIdForRead)
  handle('db:moments:getByEntryId', getMomentsByEntryId)
  const noPage = { moments: [], nextCursor: null, totalCount: 0 }
  handle('db:moments:getByThreadIdPage', { locked: noPage }, lists.getMomentsByThreadIdPage)
  handle('db:moments:getDatesByThreadIdInRange', { locked: [] }, lists.getMomentDatesByThreadIdInRange)
  handle('db:moments:getDatesInRange', { locked: [] }, lists.getMomentDatesInRange)
  handle('db:moments:getAll', { locked: { moments: [], nextCursor: null } }, lists.getAllMoments)
  handle('db:moments:getMonthCounts', { locked: [] }, lists.getMomentMonthCounts)
  handle('db:moments:getByIdsForGraph', { locked: [] }, (ids) =>
    Array.isArray(ids) ? lists.getMomentsByIdsForGraph(ids) : [],
  )
  handle('db:moments:getRandomResurface', { locked: null }, getRandomResurfaceMoment)
  handle('db:moments:getRandomByThreadId', { locked: null }, getRandomMomentByThreadId)
  handle('db:moments:delete', { refusal: 'No active user' }, softDeleteMoment)
}
