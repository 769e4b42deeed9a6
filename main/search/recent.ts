import { getDatabase } from '../db/connection.ts'
import { IS_REFLECTION, reflectionDateSql } from './reflections.ts'
import { dateScopeSql, type SearchHit, type SearchRequest } from './request.ts'

/** Lists the records of one kind by date. This is used if there is no search term. */
export function listByDate(kind: SearchHit['kind'], request: SearchRequest): SearchHit[] {
  const { table, date, condition } = getRecordSource(kind, request)
  const [direction, comesAfter] = request.sort === 'oldest' ? ['asc', '>'] : ['desc', '<']
  const lastShown = getLastShownPosition(request, kind)
  const isOnNextPage = `(date ${comesAfter} @afterDate or (date = @afterDate and id > @afterId))`
  return getDatabase()
    .prepare<object, { id: string; date: string }>(`
      select id, date from (select id, ${date} as date from ${table} where ${condition})
      where date is not null and ${dateScopeSql('date', request)} ${lastShown ? `and ${isOnNextPage}` : ''}
      order by date ${direction}, id limit @count`)
    .all({ ...request, ...lastShown })
    .map(({ id, date }) => ({ kind, id, date, relevanceRank: 0, relevanceScore: 0 }))
}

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

/** A text that is sorted after every id. */
const MAX_ID = '\uffff'

/** Returns the date and id up to which earlier pages have listed this kind of record, or null for the first page. */
function getLastShownPosition(
  { after }: SearchRequest,
  kind: SearchHit['kind'],
): { afterDate: string; afterId: string } | null {
  if (!after) return null
  const afterDate = after.date
  if (kind === after.kind) return { afterDate, afterId: after.id }
  // Results with the same date are sorted by kind. So for the date of the last result, the earlier pages contained
  // either all records of this kind or none.
  const wereShown = kind < after.kind
  return { afterDate, afterId: wereShown ? MAX_ID : '' }
}
