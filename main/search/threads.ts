import type { ThreadRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { getDatabase } from '../db/connection.ts'
import { dateScopeSql, RANK, type SearchHit, type SearchRequest } from './request.ts'

/**
 * With `RANK.name`, finds threads whose name contains the search term. With `RANK.threadType`, finds threads of which
 * only the type contains it.
 */
export function findMatchingThreads(
  request: SearchRequest,
  rank: typeof RANK.name | typeof RANK.threadType,
): SearchHit[] {
  const term = foldForSearch(request.term)
  const threads = getDatabase()
    .prepare<object, Pick<ThreadRow, 'id' | 'name' | 'type'> & { date: string }>(`
      select id, name, type, updated_at as date from threads
      where deleted_at is null and ${dateScopeSql('updated_at', request)}`)
    .all(request)
  const hits: SearchHit[] = []
  for (const { id, name, type, date } of threads) {
    const foldedName = foldForSearch(name?.trim() ?? '')
    const hasName = foldedName.includes(term)
    const isFound = rank === RANK.name ? hasName : !hasName && foldForSearch(type ?? '').includes(term)
    if (!isFound) continue
    const relevanceScore = foldedName === term ? EXACT_NAME_SCORE : 0
    hits.push({ kind: 'thread', id, date, relevanceRank: rank, relevanceScore })
  }
  return hits
}

/**
 * A thread whose name is exactly the search term comes before all reflections whose title contains the term. Users who
 * type "Jonas" look for Jonas, and not for one of many reflections about him.
 */
const EXACT_NAME_SCORE = Number.MIN_SAFE_INTEGER
