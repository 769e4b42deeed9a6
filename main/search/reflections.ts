import { getDatabase } from '../db/connection.ts'
import { buildFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { dateScopeSql, RANK, type SearchHit, type SearchRequest } from './request.ts'

/** SQL condition for the messages of the user and the AI. */
export const IS_MESSAGE = "deleted_at is null and message_kind = 'message' and role in ('user', 'assistant')"

export const IS_REFLECTION = "chats.deleted_at is null and kind in ('reflection', 'entry_reflection')"

/** SQL for the newest message of a reflection within the requested dates. */
export const latestMessageSql = (column: 'rowid' | 'updated_at', request: SearchRequest) => `(
  select ${column} from chat_messages where chat_id = chats.id and ${IS_MESSAGE} and ${dateScopeSql('updated_at', request)}
  order by updated_at desc, id desc limit 1)`

/**
 * SQL for the date of a reflection. If the search is limited to certain dates, this is the date of the newest message
 * within them, or null if there is none.
 */
export const reflectionDateSql = (request: SearchRequest) =>
  request.fromDate || request.toDate ? latestMessageSql('updated_at', request) : 'chats.updated_at'

export function findReflectionsByTitle(request: SearchRequest): SearchHit[] {
  return getDatabase()
    .prepare<object, { id: string; date: string | null; score: number }>(`
      select chats.id, ${reflectionDateSql(request)} as date, bm25(chats_fts, 8.0) as score
      from chats_fts join chats on chats.rowid = chats_fts.rowid where chats_fts match @match and ${IS_REFLECTION}`)
    .all({ ...request, match: buildMatchQuery(request) })
    .flatMap(({ id, date, score }) =>
      date ? [{ kind: 'reflection', id, date, relevanceRank: RANK.name, relevanceScore: score }] : [],
    )
}

/** If more messages match, reading all messages in the order of an index is faster than looking up each match. */
const MAX_SINGLE_LOOKUPS = 2500

/**
 * Finds reflections by their messages. Returns each reflection once, with the message that matches best. Leaves out
 * reflections whose title matches, because `findReflectionsByTitle` returns them.
 */
export function findReflectionsByMessage(request: SearchRequest): SearchHit[] {
  const scores = new Map(
    getDatabase()
      .prepare<object, [rowId: number, score: number]>(`
        select rowid, bm25(chat_messages_fts, 1.0) from chat_messages_fts where chat_messages_fts match @match`)
      .raw()
      .all({ match: buildMatchQuery(request) }),
  )
  const isFew = scores.size <= MAX_SINGLE_LOOKUPS
  // The order is that of an index. It also decides which message is returned if several match equally well: the newest
  // one.
  const messages = getDatabase()
    .prepare<object, [rowId: number, chatId: string, date: string]>(`
      select rowid, chat_id, updated_at from chat_messages
      where ${IS_MESSAGE} and ${dateScopeSql('updated_at', request)}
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

const buildMatchQuery = ({ term }: SearchRequest) => buildFtsMatchQuery(queryTokens(term))
