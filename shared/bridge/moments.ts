/*
 * Types the requests for reading and deleting moments, keyed by request name. Lookups of a single
 * moment, including the random ones, can return null, so callers must handle finding nothing.
 * Ranges are given as two day keys. Both are required across the journal, but within one thread
 * each end may be left out or null.
 */
import type { DayKey } from '../day-key.ts'
import type {
  CalendarMoment,
  EntryMoment,
  GraphMoment,
  Moment,
  MomentDeletionResult,
  MomentList,
  MomentListOptions,
  MomentMonthCount,
  ResurfacedMoment,
  ThreadMomentPage,
  ThreadMomentPageOptions,
  ThreadTimelineMoment,
} from '../moments.ts'

export interface MomentRequests {
  'db:moments:getById': (id: string) => Moment | null
  'db:moments:getByEntryId': (entryId: string) => EntryMoment[]
  'db:moments:getByThreadIdPage': (threadId: string, options?: ThreadMomentPageOptions) => ThreadMomentPage
  'db:moments:getDatesByThreadIdInRange': (
    threadId: string,
    from?: DayKey | null,
    to?: DayKey | null,
  ) => ThreadTimelineMoment[]
  'db:moments:getDatesInRange': (from: DayKey, to: DayKey) => CalendarMoment[]
  'db:moments:getAll': (options?: MomentListOptions) => MomentList
  'db:moments:getMonthCounts': () => MomentMonthCount[]
  'db:moments:getByIdsForGraph': (ids: string[]) => GraphMoment[]
  'db:moments:getRandomResurface': () => ResurfacedMoment | null
  'db:moments:getRandomByThreadId': (threadId: string) => ResurfacedMoment | null
  'db:moments:delete': (id: string) => MomentDeletionResult
}
