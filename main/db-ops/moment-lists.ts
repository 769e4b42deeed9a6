/** The moments that screens and the journal's tools list. Only live ones are ever among them. */

import type { DayKey } from '#shared/day-key.ts'
import type {
  CalendarMoment,
  GraphMoment,
  MomentList,
  MomentListItem,
  MomentListOptions,
  MomentMonthCount,
  ThreadMoment,
  ThreadMomentPage,
  ThreadMomentPageOptions,
  ThreadTimelineMoment,
} from '#shared/moments.ts'
import { getDatabase } from '../db/connection.ts'
import type { FoundMoment } from './moment-ranking.ts'
import {
  buildScopeSql,
  getMomentSearchScopeCoverage,
  type MomentSearchCoverage,
  type MomentSearchScope,
} from './moment-search.ts'
import { MOMENT_SIGNIFICANCE_SCORE } from './moment-significance.ts'
import { AFTER_CURSOR, pageSize, parseDateIdCursor, sliceAndBuildCursor } from './pagination.ts'

/** Newest first, like everything here unless it says otherwise. */
export function getAllMoments(options: MomentListOptions = {}): MomentList {
  const limit = pageSize(options.limit)
  const cursor = parseDateIdCursor(options.cursor)
  const text = options.includeDescription === false ? '' : ', summary, content'
  const rows = getDatabase()
    .prepare<object, MomentListItem>(`
      select id, entry_id, name, date, updated_at ${text} from moments
      where ${buildScopeSql(options)} ${cursor ? `and ${AFTER_CURSOR}` : ''}
      order by date desc, id desc limit @rows`)
    .all({ ...options, ...cursor, rows: limit + 1 })
  const { items: moments, nextCursor } = sliceAndBuildCursor(rows, limit)
  return { moments, nextCursor }
}

/** In the order of the days there is only a first page, whatever the cursor. */
export function getMomentsByThreadIdPage(threadId: string, options: ThreadMomentPageOptions = {}): ThreadMomentPage {
  const limit = pageSize(options.limit)
  const direction = options.order === 'chronological' ? 'asc' : 'desc'
  const cursor = direction === 'desc' ? parseDateIdCursor(options.cursor) : null
  const { fromDate, toDate } = options
  const scope = { fromDate, toDate, threadId, ...cursor }
  // A moment that two relations lead to is listed, and counted, once for each.
  const linked = `
    from relations join moments on moments.id = moment_id
    where thread_id = @threadId and relations.deleted_at is null and ${buildScopeSql({ fromDate, toDate })}`
  const rows = getDatabase()
    .prepare<object, ThreadMoment>(`
      select moments.id, moments.entry_id, name, summary, content, date, moments.updated_at as created_at
      ${linked} ${cursor ? `and ${AFTER_CURSOR}` : ''}
      order by date ${direction}, moments.id ${direction} limit @rows`)
    .all({ ...scope, rows: limit + 1 })
  const totalCount = getDatabase().prepare<object, number>(`select count(*) ${linked}`).pluck().get(scope) as number
  const { items: moments, nextCursor } = sliceAndBuildCursor(rows, limit)
  return { moments, nextCursor, totalCount }
}

/** The days on which a thread comes up. Summaries come only with the whole of it. */
export function getMomentDatesByThreadIdInRange(
  threadId: string,
  fromDate?: DayKey | null,
  toDate?: DayKey | null,
): ThreadTimelineMoment[] {
  const scope = { threadId, fromDate, toDate }
  return getDatabase()
    .prepare<MomentSearchScope, ThreadTimelineMoment>(`
      select id, name, ${fromDate || toDate ? 'null as summary' : 'summary'}, date, updated_at, significance,
        ${MOMENT_SIGNIFICANCE_SCORE} as significance_score
      from moments where ${buildScopeSql(scope)}`)
    .all(scope)
}

export function getMomentDatesInRange(from: DayKey, to: DayKey): CalendarMoment[] {
  return getDatabase()
    .prepare<[string, string], CalendarMoment>(`
      select id, name, date from moments where date between ? and ? and deleted_at is null
      order by date desc, id desc`)
    .all(from, to)
}

export function getMomentMonthCounts(): MomentMonthCount[] {
  return getDatabase()
    .prepare<[], MomentMonthCount>(`
      select substr(date, 1, 7) as monthKey, count(*) as count from moments where deleted_at is null
      group by monthKey order by monthKey desc`)
    .all()
}

/** Reads the list of all moments and picks from it. For thousands of ids that is far quicker than to look up each. */
export function getMomentsByIdsForGraph(ids: string[]): GraphMoment[] {
  const wanted = new Set(ids)
  return getDatabase()
    .prepare<[], GraphMoment>('select id, name, date from moments where deleted_at is null')
    .all()
    .filter(({ id }) => wanted.has(id))
}

/** A page, with what there is of the whole scope. */
export type FoundMoments = MomentSearchCoverage & { moments: FoundMoment[] }

/** The moments of some days, of a thread, or of both, for whoever reads them page by page. */
export function findMoments({
  limit = 20,
  offset = 0,
  order,
  ...scope
}: MomentSearchScope & { limit?: number; offset?: number; order?: 'recent' | 'chronological' } = {}): FoundMoments {
  const direction = order === 'chronological' ? 'asc' : 'desc'
  const moments = getDatabase()
    .prepare<object, FoundMoment>(`
      select id, entry_id, name, summary, date from moments where ${buildScopeSql(scope)}
      order by date ${direction}, id ${direction} limit @limit offset @offset`)
    .all({ ...scope, limit, offset })
  return { moments, ...getMomentSearchScopeCoverage(scope) }
}
