import type { ThreadRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { getDatabase } from '../db/connection.ts'
import { dateScopeSql, RANK, type SearchHit, type SearchRequest } from './request.ts'

export function findThreadsByName(request: SearchRequest): SearchHit[] {
  const term = foldForSearch(request.term)
  const hits: SearchHit[] = []
  for (const { id, name, date } of readThreads(request)) {
    const foldedName = foldName(name)
    if (!foldedName.includes(term)) continue
    const relevanceScore = foldedName === term ? EXACT_NAME_SCORE : 0
    hits.push({ kind: 'thread', id, date, relevanceRank: RANK.name, relevanceScore })
  }
  return hits
}

/** Finds threads whose type contains the search term. Leaves out those that `findThreadsByName` returns. */
export function findThreadsByType(request: SearchRequest): SearchHit[] {
  const term = foldForSearch(request.term)
  const hits: SearchHit[] = []
  for (const { id, name, type, date } of readThreads(request)) {
    const isFound = !foldName(name).includes(term) && foldForSearch(type ?? '').includes(term)
    if (isFound) hits.push({ kind: 'thread', id, date, relevanceRank: RANK.threadType, relevanceScore: 0 })
  }
  return hits
}

const foldName = (name: string | null) => foldForSearch(name?.trim() ?? '')

function readThreads(request: SearchRequest) {
  return getDatabase()
    .prepare<object, Pick<ThreadRow, 'id' | 'name' | 'type'> & { date: string }>(`
      select id, name, type, updated_at as date from threads
      where deleted_at is null and ${dateScopeSql('updated_at', request)}`)
    .all(request)
}

/**
 * A thread whose name is exactly the search term comes before all reflections whose title contains the term. Users who
 * type "Jonas" look for Jonas, and not for one of many reflections about him.
 */
const EXACT_NAME_SCORE = Number.MIN_SAFE_INTEGER
