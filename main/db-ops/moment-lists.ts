/** Lists moments for the screens and for the AI's tools. Deleted moments are never included. */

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
import { IS_AFTER_CURSOR, pageSizeOrDefault, parseDateIdCursor, sliceAndBuildCursor } from './pagination.ts'

/** Returns a page of moments, newest first. */
export function getAllMoments(options: MomentListOptions = {}): MomentList {
  const limit = pageSizeOrDefault(options.limit)
  const cursor = parseDateIdCursor(options.cursor)
  const textColumns = options.includeDescription === false ? '' : ', summary, content'
  const rows = getDatabase()
    .prepare<object, MomentListItem>(`
      select id, entry_id, name, date, updated_at ${textColumns} from moments
      where ${buildScopeSql(options)} ${cursor ? `and ${IS_AFTER_CURSOR}` : ''}
      order by date desc, id desc limit @rows`)
    .all({ ...options, ...cursor, rows: limit + 1 })
  const { items: moments, nextCursor } = sliceAndBuildCursor(rows, limit)
  return { moments, nextCursor }
}

/**
 * Returns a page of a thread's moments. If `order` is "chronological", always returns the first page and ignores the
 * cursor.
 */
export function getMomentsByThreadIdPage(threadId: string, options: ThreadMomentPageOptions = {}): ThreadMomentPage {
  const limit = pageSizeOrDefault(options.limit)
  const isChronological = options.order === 'chronological'
  const direction = isChronological ? 'asc' : 'desc'
  const cursor = isChronological ? null : parseDateIdCursor(options.cursor)
  const dateRange = { fromDate: options.fromDate, toDate: options.toDate }
  const rows = getDatabase()
    .prepare<object, ThreadMoment>(`
      select moments.id, moments.entry_id, name, summary, content, date, moments.updated_at as created_at
      ${buildLinkedMomentsSql(dateRange)} ${cursor ? `and ${IS_AFTER_CURSOR}` : ''}
      order by date ${direction}, moments.id ${direction} limit @rows`)
    .all({ threadId, ...dateRange, ...cursor, rows: limit + 1 })
  const { items: moments, nextCursor } = sliceAndBuildCursor(rows, limit)
  return { moments, nextCursor, totalCount: countLinkedMoments(threadId, dateRange) }
}

type DateRange = Pick<MomentSearchScope, 'fromDate' | 'toDate'>

/**
 * Returns SQL for the moments of a thread. If several relations link a moment to the thread, the moment is included
 * once for each of them.
 */
function buildLinkedMomentsSql(dateRange: DateRange): string {
  return `
    from relations join moments on moments.id = moment_id
    where thread_id = @threadId and relations.deleted_at is null and ${buildScopeSql(dateRange)}`
}

function countLinkedMoments(threadId: string, dateRange: DateRange): number {
  return getDatabase()
    .prepare<object, number>(`select count(*) ${buildLinkedMomentsSql(dateRange)}`)
    .pluck()
    .get({ threadId, ...dateRange }) as number
}

/** Returns the moments of a thread for its timeline. Summaries are only included if no range of dates is given. */
export function getMomentDatesByThreadIdInRange(
  threadId: string,
  fromDate?: DayKey | null,
  toDate?: DayKey | null,
): ThreadTimelineMoment[] {
  const scope = { threadId, fromDate, toDate }
  const isWholeTimeline = !fromDate && !toDate
  const summaryColumn = isWholeTimeline ? 'summary' : 'null as summary'
  return getDatabase()
    .prepare<MomentSearchScope, ThreadTimelineMoment>(`
      select id, name, ${summaryColumn}, date, updated_at, significance,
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

/**
 * Returns the moments with these ids, for the graph. Reads all moments and picks from them. For thousands of ids, this
 * is much faster than looking up each one.
 */
export function getMomentsByIdsForGraph(ids: string[]): GraphMoment[] {
  const wanted = new Set(ids)
  return getDatabase()
    .prepare<[], GraphMoment>('select id, name, date from moments where deleted_at is null')
    .all()
    .filter(({ id }) => wanted.has(id))
}

/** A page of moments, with the number of all matching moments and their first and last date. */
export type FoundMomentPage = MomentSearchCoverage & { moments: FoundMoment[] }

interface FindOptions extends MomentSearchScope {
  limit?: number
  offset?: number
  order?: 'recent' | 'chronological'
}

/** Returns a page of all moments, or of those in a range of dates or of a thread. */
export function findMoments({ limit = 20, offset = 0, order, ...scope }: FindOptions = {}): FoundMomentPage {
  const direction = order === 'chronological' ? 'asc' : 'desc'
  const moments = getDatabase()
    .prepare<object, FoundMoment>(`
      select id, entry_id, name, summary, date from moments where ${buildScopeSql(scope)}
      order by date ${direction}, id ${direction} limit @limit offset @offset`)
    .all({ ...scope, limit, offset })
  return { moments, ...getMomentSearchScopeCoverage(scope) }
}
