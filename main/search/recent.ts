import { getDatabase } from '../db/connection.ts'
import { IS_REFLECTION, reflectionDateSql } from './reflections.ts'
import { dateScopeSql, type SearchHit, type SearchRequest } from './request.ts'

/** Lists the records of one kind by date. It is used when there is no search term. */
export function findRecent(kind: SearchHit['kind'], request: SearchRequest): SearchHit[] {
  const { table, date, condition } = getRecordSource(kind, request)
  const [direction, comesAfter] = request.sort === 'oldest' ? ['asc', '>'] : ['desc', '<']
  const lastShown = getLastShownPosition(request, kind)
  const isOnNextPage = `(date ${comesAfter} @lastDate or (date = @lastDate and id > @lastId))`
  return getDatabase()
    .prepare<object, { id: string; date: string }>(`
      select id, date from (select id, ${date} as date from ${table} where ${condition})
      where date is not null and ${dateScopeSql('date', request)} ${lastShown ? `and ${isOnNextPage}` : ''}
      order by date ${direction}, id limit @count`)
    .all({ ...request, ...lastShown })
    .map(({ id, date }) => ({ kind, id, date, relevanceRank: 0, relevanceScore: 0 }))
}

/** Returns the table of a kind, its column for the date, and the condition for its records. */
function getRecordSource(
  kind: SearchHit['kind'],
  request: SearchRequest,
): { table: string; date: string; condition: string } {
  const condition = 'deleted_at is null'
  switch (kind) {
    case 'entry':
      return { table: 'entries', date: 'entry_date', condition }
    case 'moment':
      return { table: 'moments', date: 'date', condition }
    case 'thread':
      return { table: 'threads', date: 'updated_at', condition }
    case 'reflection':
      return { table: 'chats', date: reflectionDateSql(request), condition: IS_REFLECTION }
  }
}

/** Comes after each id. */
const MAX_ID = '\uffff'

/**
 * Returns the date and id of the last record that earlier pages have shown. Results with the same date are sorted by
 * kind and then by id. Of this date, earlier pages have therefore shown all records of the kinds before the last
 * result's kind, and none of the kinds after it.
 */
function getLastShownPosition(
  { after }: SearchRequest,
  kind: SearchHit['kind'],
): { lastDate: string; lastId: string } | null {
  if (!after) return null
  const lastDate = after.date
  if (kind === after.kind) return { lastDate, lastId: after.id }
  return { lastDate, lastId: kind < after.kind ? MAX_ID : '' }
}
