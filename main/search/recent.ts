import { getDatabase } from '../db/connection.ts'
import { IS_REFLECTION, reflectionDateSql } from './reflections.ts'
import { dateScopeSql, type SearchHit, type SearchRequest } from './request.ts'

/** Lists the records of one kind by date. It is used when there is no search term. */
export function findRecent(kind: SearchHit['kind'], request: SearchRequest): SearchHit[] {
  const { table, date, live } = getRecordSource(kind, request)
  const [direction, isBehind] = request.sort === 'oldest' ? ['asc', '>'] : ['desc', '<']
  const after = getPositionAfter(request, kind)
  const readsOn = after ? `and (date ${isBehind} @afterDate or (date = @afterDate and id > @afterId))` : ''
  return getDatabase()
    .prepare<object, { id: string; date: string }>(`
      select id, date from (select id, ${date} as date from ${table} where ${live})
      where date is not null and ${dateScopeSql('date', request)} ${readsOn}
      order by date ${direction}, id limit @count`)
    .all({ ...request, ...after })
    .map(({ id, date }) => ({ kind, id, date, relevanceRank: 0, relevanceScore: 0 }))
}

function getRecordSource(
  kind: SearchHit['kind'],
  request: SearchRequest,
): { table: string; date: string; live: string } {
  const live = 'deleted_at is null'
  switch (kind) {
    case 'entry':
      return { table: 'entries', date: 'entry_date', live }
    case 'moment':
      return { table: 'moments', date: 'date', live }
    case 'thread':
      return { table: 'threads', date: 'updated_at', live }
    case 'reflection':
      return { table: 'chats', date: reflectionDateSql(request), live: IS_REFLECTION }
  }
}

/**
 * Returns the date and id after which the next page continues. Results with the same date are sorted by kind and then
 * by id. So the id only matters for the kind of the last result; other kinds are either completely before it or
 * completely after it.
 */
function getPositionAfter(
  { after }: SearchRequest,
  kind: SearchHit['kind'],
): { afterDate: string; afterId: string } | null {
  if (!after) return null
  const afterId = kind === after.kind ? after.id : kind > after.kind ? '' : '\uffff'
  return { afterDate: after.date, afterId }
}
