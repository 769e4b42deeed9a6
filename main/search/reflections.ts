import { getDatabase } from '../db/connection.ts'
import { buildFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { dateScopeSql, RANK, type SearchHit, type SearchRequest } from './request.ts'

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

/**
 * Finds reflections by their messages. Returns each reflection once, with the message that matches best. Leaves out
 * reflections whose title matches, because `findReflectionsByTitle` returns them.
 */
export function findReflectionsByMessage(request: SearchRequest): SearchHit[] {
  const bestMessages = findBestMessagePerReflection(request)
  for (const { id } of findReflectionsByTitle(request)) bestMessages.delete(id)

  const hits: SearchHit[] = []
  const existingIds = filterExistingReflections([...bestMessages.keys()])
  for (const [id, { rowId, date, score }] of bestMessages) {
    if (!existingIds.has(id)) continue
    hits.push({ kind: 'reflection', id, date, relevanceRank: RANK.message, relevanceScore: score, messageRowId: rowId })
  }
  return hits
}

interface MatchingMessage {
  rowId: number
  date: string
  /** A lower score is a better match. */
  score: number
}

/**
 * Up to this number of matches, each matching message is looked up by its row id. With more matches, it is faster to
 * read all messages.
 */
const MAX_SINGLE_LOOKUPS = 2500

/** Finds the best matching message of each reflection. The keys of the returned map are the ids of the reflections. */
function findBestMessagePerReflection(request: SearchRequest): Map<string, MatchingMessage> {
  const scores = scoreMatchingMessages(request)
  const canLookUpEach = scores.size <= MAX_SINGLE_LOOKUPS
  // The `order by` below matches an index, so SQLite doesn't have to sort the messages.
  const messages = getDatabase()
    .prepare<object, [rowId: number, chatId: string, date: string]>(`
      select rowid, chat_id, updated_at from chat_messages
      where ${IS_MESSAGE} and ${dateScopeSql('updated_at', request)}
        ${canLookUpEach ? 'and rowid in (select value from json_each(@rowIds))' : ''}
      order by chat_id, updated_at, id`)
    .raw()
    .all({ ...request, rowIds: canLookUpEach && JSON.stringify([...scores.keys()]) })

  const bestMessages = new Map<string, MatchingMessage>()
  for (const [rowId, chatId, date] of messages) {
    const score = scores.get(rowId)
    if (score === undefined) continue
    const bestScore = bestMessages.get(chatId)?.score ?? 0
    // If several messages match equally well, the newest one is used. The messages of a reflection are sorted by date,
    // so the newest one comes last.
    const isBestSoFar = score <= bestScore
    if (isBestSoFar) bestMessages.set(chatId, { rowId, date, score })
  }
  return bestMessages
}

/** Returns the score of each message that contains the search term, by the row id of the message. */
function scoreMatchingMessages(request: SearchRequest): Map<number, number> {
  const scores = getDatabase()
    .prepare<object, [rowId: number, score: number]>(`
      select rowid, bm25(chat_messages_fts, 1.0) from chat_messages_fts where chat_messages_fts match @match`)
    .raw()
    .all({ match: buildMatchQuery(request) })
  return new Map(scores)
}

function filterExistingReflections(ids: string[]): Set<string> {
  const existingIds = getDatabase()
    .prepare<[string], string>(`select id from chats where id in (select value from json_each(?)) and ${IS_REFLECTION}`)
    .pluck()
    .all(JSON.stringify(ids))
  return new Set(existingIds)
}

const buildMatchQuery = ({ term }: SearchRequest) => buildFtsMatchQuery(queryTokens(term))
