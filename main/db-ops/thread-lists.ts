/** Lists threads for the screens and for the AI's tools. Deleted threads are never included. */

import type { ThreadRow } from '#db/records/memory.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { type GraphThread, THREAD_ACTIVITY_WEEKS, type ThreadBrowseRow } from '#shared/threads.ts'
import { getDatabase } from '../db/connection.ts'

/**
 * Returns all threads with their activity of the last weeks, in no particular order. The SQL first collects all live
 * moments (`materialized`), because looking up each moment by its id would take seven times as long.
 */
export function getThreadBrowseRows(now = new Date()): ThreadBrowseRow[] {
  const dayCount = THREAD_ACTIVITY_WEEKS * 7
  const firstDay = new Date(now.getFullYear(), now.getMonth(), now.getDate() - dayCount + 1)
  const dateRange = { fromDate: toDayKey(firstDay), toDate: toDayKey(now) }
  const weeklyCounts = countWeeklyMomentsByThread(dateRange)
  const threads = getDatabase()
    .prepare<[], Omit<ThreadBrowseRow, 'activity'>>(`
      with live_moments as materialized (select id as live_id, date from moments where deleted_at is null),
      degrees as (
        select thread_id, count(distinct moment_id) as degree, max(date) as latest
        from relations join live_moments on live_id = moment_id
        where deleted_at is null group by thread_id)
      select id, name, type, coalesce(degree, 0) as relation_count, latest as latest_mention_at
      from threads left join degrees on thread_id = id where deleted_at is null`)
    .all()
  return threads.map((thread) => {
    const activity = { ...dateRange, weeklyCounts: weeklyCounts.get(thread.id) ?? createEmptyWeeks() }
    return { ...thread, activity }
  })
}

const createEmptyWeeks = () => Array<number>(THREAD_ACTIVITY_WEEKS).fill(0)

/** Returns the number of moments in each week, for each thread that has any. */
function countWeeklyMomentsByThread(dateRange: { fromDate: DayKey; toDate: DayKey }): Map<string, number[]> {
  const counts = getDatabase()
    .prepare<object, { threadId: string; week: number; count: number }>(`
      select thread_id as threadId, cast((julianday(date) - julianday(@fromDate)) / 7 as integer) as week,
        count(distinct moment_id) as count
      from moments join relations on moment_id = moments.id and relations.deleted_at is null
      where date between @fromDate and @toDate and moments.deleted_at is null
      group by thread_id, week`)
    .all(dateRange)
  const weeklyCounts = new Map<string, number[]>()
  for (const { threadId, week, count } of counts) {
    const weeks = weeklyCounts.get(threadId) ?? createEmptyWeeks()
    weeks[week] = count
    weeklyCounts.set(threadId, weeks)
  }
  return weeklyCounts
}

export function getThreadsByIdsForGraph(ids: string[]): GraphThread[] {
  return getDatabase()
    .prepare<[string], GraphThread>(`
      select id, name, type, summary from threads
      where id in (select value from json_each(?)) and deleted_at is null`)
    .all(JSON.stringify(ids))
}

const MAX_FOUND_THREADS = 30

type FoundThread = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary' | 'updated_at'> & { degree: number }

/**
 * Returns the threads whose name is `query`. If there are none, returns those that mention it. If `query` is empty,
 * returns all threads. The result begins with the largest thread of each type, followed by the second largest of each
 * type, and so on. The size of a thread is the number of its moments.
 *
 * The SQL counts all linked moments except those in the list of deleted moments. This list is short, so this is faster
 * than reading the row of each linked moment.
 */
export function findThreads({ query = '', limit = 12 }: { query?: string; limit?: number } = {}): FoundThread[] {
  const name = query.trim()
  const threads = findNamedAndMentionedThreads(name, Math.min(Math.max(limit, 1), MAX_FOUND_THREADS))
  const threadsWithThisName = threads.filter(({ isNamed }) => isNamed)
  const found = threadsWithThisName.length > 0 ? threadsWithThisName : threads
  return found.map(({ isNamed, place, ...thread }) => thread)
}

/** `place` is 1 for the largest thread of each type, 2 for the second largest, and so on. */
type RankedThread = FoundThread & { isNamed: 0 | 1; place: number }

/** Returns the threads whose name is `name`, and then those that mention it. Returns all threads if `name` is empty. */
function findNamedAndMentionedThreads(name: string, limit: number): RankedThread[] {
  const hasThisName = "@name <> '' and lower(trim(name)) = lower(@name)"
  const mentionsName = "(name like @mention escape '\\' or summary like @mention escape '\\' or @name = '')"
  const placeInType = 'row_number() over (partition by type order by coalesce(degree, 0) desc, updated_at desc)'
  return getDatabase()
    .prepare<object, RankedThread>(`
      with degrees as (
        select thread_id, count(distinct moment_id) as degree from relations
        where deleted_at is null and moment_id not in (select id from moments where deleted_at is not null)
        group by thread_id)
      select id, name, type, summary, coalesce(degree, 0) as degree, updated_at,
        ${hasThisName} as isNamed, ${placeInType} as place
      from threads left join degrees on thread_id = id
      where deleted_at is null and ${mentionsName}
      order by isNamed desc, iif(isNamed, 0, place), degree desc, updated_at desc limit @limit`)
    .all({ name, mention: `%${escapeForLike(name)}%`, limit })
}

const escapeForLike = (text: string) => text.replace(/[\\%_]/g, '\\$&')
