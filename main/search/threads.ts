import type { ThreadRow } from '#db/records/memory.ts'
import { foldText } from '#shared/highlight.ts'
import { db } from '../db/connection.ts'
import { containing, inScope, RANK, type SearchHit, type SearchRequest } from './request.ts'

/** By their name, which is the best match that there is, or by their type alone, which is the poorest. */
export function findThreads(request: SearchRequest, rank: typeof RANK.name | typeof RANK.threadType): SearchHit[] {
  const isNamed = "coalesce(name, '') like @text escape '\\'"
  const matches = rank === RANK.name ? isNamed : `type like @text escape '\\' and not ${isNamed}`
  return db()
    .prepare<object, Pick<ThreadRow, 'id' | 'name'> & { date: string }>(`
      select id, name, updated_at as date from threads
      where deleted_at is null and ${inScope('updated_at', request)} and ${matches}`)
    .all({ ...request, text: containing(request.term) })
    .map(({ id, name, date }) => {
      const isWholeName = name !== null && foldText(name.trim()) === foldText(request.term)
      return { kind: 'thread', id, date, relevanceRank: rank, relevanceScore: isWholeName ? WHOLE_NAME : 0 }
    })
}

/** Before the title of any reflection. Whoever types "Jonas" wants Jonas, however many reflections are about him. */
const WHOLE_NAME = Number.MIN_SAFE_INTEGER
