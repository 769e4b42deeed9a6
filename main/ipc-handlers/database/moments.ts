/*
 * Connects the requests about moments to the database functions, mostly without any logic in
 * between. What differs is the answer for a locked journal: it has the shape of a normal result,
 * so the window can show it as an empty one. Deleting is different and gives an error.
 */
import * as lists from '../../db-ops/moment-lists.ts'
import { getMomentByIdForRead, getMomentsByEntryId, softDeleteMoment } from '../../db-ops/moments.ts'
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from '../../db-ops/random-moments.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'

export function registerMomentsHandlers(): void {
  handleWhenUnlocked('db:moments:getById', getMomentByIdForRead)
  handleWhenUnlocked('db:moments:getByEntryId', getMomentsByEntryId)
  // A null cursor means that there is no further page to ask for.
  const emptyPage = { moments: [], nextCursor: null, totalCount: 0 }
  handleWhenUnlocked('db:moments:getByThreadIdPage', { resultWhenLocked: emptyPage }, lists.getMomentsByThreadIdPage)
  handleWhenUnlocked(
    'db:moments:getDatesByThreadIdInRange',
    { resultWhenLocked: [] },
    lists.getMomentDatesByThreadIdInRange,
  )
  handleWhenUnlocked('db:moments:getDatesInRange', { resultWhenLocked: [] }, lists.getMomentDatesInRange)
  handleWhenUnlocked('db:moments:getAll', { resultWhenLocked: { moments: [], nextCursor: null } }, lists.getAllMoments)
  handleWhenUnlocked('db:moments:getMonthCounts', { resultWhenLocked: [] }, lists.getMomentMonthCounts)
  // A value that is not a list gives an empty result instead of an error.
  handleWhenUnlocked('db:moments:getByIdsForGraph', { resultWhenLocked: [] }, (ids) =>
    Array.isArray(ids) ? lists.getMomentsByIdsForGraph(ids) : [],
  )
  handleWhenUnlocked('db:moments:getRandomResurface', { resultWhenLocked: null }, getRandomResurfaceMoment)
  handleWhenUnlocked('db:moments:getRandomByThreadId', { resultWhenLocked: null }, getRandomMomentByThreadId)
  handleWhenUnlocked('db:moments:delete', { errorWhenLocked: 'No active user' }, softDeleteMoment)
}
