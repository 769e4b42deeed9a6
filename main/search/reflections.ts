import { getDatabase } from '../db/connection.ts'
import { buildFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { inScope, RANK, type SearchHit, type SearchRequest } from './request.ts'

/** What was said in a conversation, by either side. */
export const IS_MESSAGE = "deleted_at is null and message_kind = 'message' and role in ('user', 'assistant')"

export const IS_REFLECTION = "chats.deleted_at is null and kind in ('reflection', 'entry_reflection')"

/** The newest message of a reflection, as far as the search goes. */
export const latestMessage = (column: 'rowid' | 'updated_at', request: SearchRequest) => `(
  select ${column} from chat_messages where chat_id = chats.id and ${IS_MESSAGE} and ${inScope('updated_at', request)}
  order by updated_at desc, id desc limit 1)`

/** Once days are asked for, a reflection is one of theirs by its messages, and otherwise none. */
export const reflectionDate = (request: SearchRequest) =>
  request.fromDate || request.toDate ? latestMessage('updated_at', request) : 'chats.updated_at'

export function findReflectionsByTitle(request: SearchRequest): SearchHit[] {
  return getDatabase()
    .prepare<object, { id: string; date: string | null; score: number }>(`
      select chats.id, ${reflectionDate(request)} as date, bm25(chats_fts, 8.0) as score
      from chats_fts join chats on chats.rowid = chats_fts.rowid where chats_fts match @match and ${IS_REFLECTION}`)
    .all({ ...request, match: matchOf(request) })
    .flatMap(({ id, date, score }) =>
      date ? [{ kind: 'reflection', id, date, relevanceRank: RANK.name, relevanceScore: score }] : [],
    )
}

/** Above this it is quicker to go through the index of all messages than to look up each. */
const FEW = 2500

/** By the message that matches best. A reflection whose title matches is found by that alone. */
export function findReflectionsByMessage(request: SearchRequest): SearchHit[] {
  const scores = new Map(
    getDatabase()
      .prepare<object, [rowId: number, score: number]>(`
        select rowid, bm25(chat_messages_fts, 1.0) from chat_messages_fts where chat_messages_fts match @match`)
      .raw()
      .all({ match: matchOf(request) }),
  )
  const isFew = scores.size <= FEW
  // In the order of an index, each conversation from its beginning: of matches that are equally good the last one stays.
  const messages = getDatabase()
    .prepare<object, [rowId: number, chatId: string, date: string]>(`
      select rowid, chat_id, updated_at from chat_messages
      where ${IS_MESSAGE} and ${inScope('updated_at', request)}
        ${isFew ? 'and rowid in (select value from json_each(@rowIds))' : ''}
      order by chat_id, updated_at, id`)
    .raw()
    .all({ ...request, rowIds: isFew && JSON.stringify([...scores.keys()]) })
  const best = new Map<string, { rowId: number; date: string; score: number }>()
  for (const [rowId, chatId, date] of messages) {
    const score = scores.get(rowId)
    if (score !== undefined && score <= (best.get(chatId)?.score ?? 0)) best.set(chatId, { rowId, date, score })
  }
  for (const { id } of findReflectionsByTitle(request)) best.delete(id)
  const live = getDatabase()
    .prepare<[string], string>(`select id from chats where id in (select value from json_each(?)) and ${IS_REFLECTION}`)
    .pluck()
    .all(JSON.stringify([...best.keys()]))
  const isLive = new Set(live)
  return [...best]
    .filter(([id]) => isLive.has(id))
    .map(([id, { rowId, date, score }]) => {
      return { kind: 'reflection', id, date, relevanceRank: RANK.message, relevanceScore: score, messageRowId: rowId }
    })
}

const matchOf = ({ term }: SearchRequest) => buildFtsMatchQuery(queryTokens(term))
