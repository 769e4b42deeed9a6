import { getDatabase } from '../db/connection.ts'
import { IS_REFLECTION, reflectionDateSql } from './reflections.ts'
import { dateScopeSql, type SearchHit, type SearchPosition, type SearchRequest, type SearchSort } from './request.ts'

/** Lists the records of one kind by date. This is used if there is no search term. */
export function listByDate(kind: SearchHit['kind'], request: SearchRequest): SearchHit[] {
  const { table, dateSql, condition } = getTableOfKind(kind, request)
  const { sort, after } = request
  const direction = sort === 'oldest' ? 'asc' : 'desc'
  const lastShown = after && { afterDate: after.date, afterId: getLastShownId(kind, after) }
  return getDatabase()
    .prepare<object, { id: string; date: string }>(`
      select id, date from (select id, ${dateSql} as date from ${table} where ${condition})
      where date is not null and ${dateScopeSql('date', request)} ${lastShown ? `and ${notYetShownSql(sort)}` : ''}
      order by date ${direction}, id limit @count`)
    .all({ ...request, ...lastShown })
    .map(({ id, date }) => ({ kind, id, date, relevanceRank: 0, relevanceScore: 0 }))
}

function getTableOfKind(
  kind: SearchHit['kind'],
  request: SearchRequest,
): { table: string; dateSql: string; condition: string } {
  const condition = 'deleted_at is null'
  switch (kind) {
    case 'entry':
      return { table: 'entries', dateSql: 'entry_date', condition }
    case 'moment':
      return { table: 'moments', dateSql: 'date', condition }
    case 'thread':
      return { table: 'threads', dateSql: 'updated_at', condition }
    case 'reflection':
      return { table: 'chats', dateSql: reflectionDateSql(request), condition: IS_REFLECTION }
  }
}

/** SQL condition for the records that come after `@afterDate` and `@afterId`. */
function notYetShownSql(sort: SearchSort): string {
  const comesAfter = sort === 'oldest' ? '>' : '<'
  return `(date ${comesAfter} @afterDate or (date = @afterDate and id > @afterId))`
}

/** Texts that are sorted before and after every id. */
const BEFORE_ALL_IDS = ''
const AFTER_ALL_IDS = '\uffff'

/**
 * Returns the id after which the next page continues. It applies to the records of this kind that have the same date as
 * `lastResult`. Records with the same date are sorted by kind, and then by id.
 */
function getLastShownId(kind: SearchHit['kind'], lastResult: SearchPosition): string {
  if (kind === lastResult.kind) return lastResult.id
  // Records with the same date are sorted by kind. So earlier pages have shown either all records of this kind with the
  // date of `lastResult`, or none of them.
  const wereAllShown = kind < lastResult.kind
  return wereAllShown ? AFTER_ALL_IDS : BEFORE_ALL_IDS
}
