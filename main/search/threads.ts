import type { ThreadRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { getDatabase } from '../db/connection.ts'
import { inScope, RANK, type SearchHit, type SearchRequest } from './request.ts'

/** By their name, which is the best match that there is, or by their type alone, which is the poorest. */
export function findThreads(request: SearchRequest, rank: typeof RANK.name | typeof RANK.threadType): SearchHit[] {
  const term = foldForSearch(request.term)
  const threads = getDatabase()
    .prepare<object, Pick<ThreadRow, 'id' | 'name' | 'type'> & { date: string }>(`
      select id, name, type, updated_at as date from threads
      where deleted_at is null and ${inScope('updated_at', request)}`)
    .all(request)
  return threads.flatMap(({ id, name, type, date }) => {
    const folded = foldForSearch(name?.trim() ?? '')
    const isNamed = folded.includes(term)
    const isFound = rank === RANK.name ? isNamed : !isNamed && foldForSearch(type ?? '').includes(term)
    if (!isFound) return []
    return { kind: 'thread', id, date, relevanceRank: rank, relevanceScore: folded === term ? WHOLE_NAME : 0 }
  })
}

/** Before the title of any reflection. Whoever types "Jonas" wants Jonas, however many reflections are about him. */
const WHOLE_NAME = Number.MIN_SAFE_INTEGER
