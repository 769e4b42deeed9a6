import { getDatabase } from '../db/connection.ts'
import { IS_REFLECTION, reflectionDate } from './reflections.ts'
import { inScope, type SearchHit, type SearchRequest } from './request.ts'

/** Without a term everything is listed by date. Each source brings no more than the page can hold. */
export function findRecent(kind: SearchHit['kind'], request: SearchRequest): SearchHit[] {
  const { table, date, live } = sourceOf(kind, request)
  const [direction, isBehind] = request.sort === 'oldest' ? ['asc', '>'] : ['desc', '<']
  const after = behind(request, kind)
  const readsOn = after ? `and (date ${isBehind} @afterDate or (date = @afterDate and id > @afterId))` : ''
  return getDatabase()
    .prepare<object, { id: string; date: string }>(`
      select id, date from (select id, ${date} as date from ${table} where ${live})
      where date is not null and ${inScope('date', request)} ${readsOn}
      order by date ${direction}, id limit @count`)
    .all({ ...request, ...after })
    .map(({ id, date }) => ({ kind, id, date, relevanceRank: 0, relevanceScore: 0 }))
}

function sourceOf(kind: SearchHit['kind'], request: SearchRequest): { table: string; date: string; live: string } {
  const live = 'deleted_at is null'
  switch (kind) {
    case 'entry':
      return { table: 'entries', date: 'entry_date', live }
    case 'moment':
      return { table: 'moments', date: 'date', live }
    case 'thread':
      return { table: 'threads', date: 'updated_at', live }
    case 'reflection':
      return { table: 'chats', date: reflectionDate(request), live: IS_REFLECTION }
  }
}

/** Of one date the kinds follow each other, so an id counts only for the kind at which the page before ended. */
function behind({ after }: SearchRequest, kind: SearchHit['kind']): { afterDate: string; afterId: string } | null {
  if (!after) return null
  const afterId = kind === after.kind ? after.id : kind > after.kind ? '' : '\uffff'
  return { afterDate: after.date, afterId }
}
