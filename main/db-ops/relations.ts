/** What ties moments to threads. The analysis writes it; here it is read, and goes with what it ties. */

import type { RelationRow, ThreadRow } from '#db/records/memory.ts'
import { fromStored, type Stored } from '#db/records/stored.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { RelationLink, ResolvedRelation } from '#shared/relations.ts'
import { getDatabase } from '../db/connection.ts'
import { invalidateMomentRelations } from './invalidation.ts'
import { tombstone } from './records.ts'

const log = createLogger('DB:Relations')

/** Of the whole journal, or of the moments of some days. */
export function getAllRelations(from?: DayKey, to?: DayKey): RelationLink[] {
  if (from || to) return getRelationsInRange(from ?? '', to ?? '9999')
  return getDatabase()
    .prepare<[], RelationLink>(`
      select entry_id, thread_id, moment_id from relations where deleted_at is null order by updated_at desc`)
    .all()
}

function getRelationsInRange(from: DayKey, to: DayKey): RelationLink[] {
  return getDatabase()
    .prepare<[string, string], RelationLink>(`
      select relations.entry_id, thread_id, moment_id from moments
      join relations on moment_id = moments.id and relations.deleted_at is null
      where date between ? and ? and moments.deleted_at is null order by relations.updated_at desc`)
    .all(from, to)
}

export function getRelationsByEntryId(entryId: string): RelationRow[] {
  return getDatabase()
    .prepare<[string], Stored<RelationRow>>('select * from relations where entry_id = ? and deleted_at is null')
    .all(entryId)
    .map(fromStored)
}

/** A relation whose moment or thread is gone is listed without that name. */
export function getResolvedRelationsByEntryId(entryId: string): ResolvedRelation[] {
  return getDatabase()
    .prepare<[string], ResolvedRelation>(`
      select relations.id, moment_id, moments.name as moment_name,
        thread_id, threads.name as thread_name, threads.type as thread_type
      from relations
      left join moments on moments.id = moment_id and moments.deleted_at is null
      left join threads on threads.id = thread_id and threads.deleted_at is null
      where relations.entry_id = ? and relations.deleted_at is null
      order by relations.updated_at desc`)
    .all(entryId)
}

export type RelatedThread = Pick<ThreadRow, 'id' | 'name' | 'type'>

/** By name. A moment without threads is left out. */
export function getRelatedThreadsByMoment(momentIds: string[]): Map<string, RelatedThread[]> {
  const rows = getDatabase()
    .prepare<[string], RelatedThread & { moment_id: string }>(`
      select distinct moment_id, threads.id, name, type from relations
      join threads on threads.id = thread_id and threads.deleted_at is null
      where moment_id in (select value from json_each(?)) and relations.deleted_at is null
      order by lower(name), threads.id`)
    .all(JSON.stringify(momentIds))
  const threads = new Map<string, RelatedThread[]>()
  for (const { moment_id, ...thread } of rows) threads.set(moment_id, [...(threads.get(moment_id) ?? []), thread])
  return threads
}

/** The threads that may be left without any relation when these go. Asked before, and handed to the orphan sweep. */
export function getThreadIdsWhere(column: 'entry_id' | 'moment_id', id: string): string[] {
  return getDatabase()
    .prepare<[string], string>(`select distinct thread_id from relations where ${column} = ? and deleted_at is null`)
    .pluck()
    .all(id)
}

export function deleteRelationsByMomentId(momentId: string, now: string): number {
  return softDeleteRelationsWhere('moment_id', momentId, now)
}

export function deleteRelationsByThreadId(threadId: string, now: string): number {
  return softDeleteRelationsWhere('thread_id', threadId, now)
}

/** A moment that loses relations is queued once to have its thread links written anew. */
function softDeleteRelationsWhere(column: 'moment_id' | 'thread_id', id: string, now: string): number {
  const retired = getDatabase()
    .prepare<[string], { id: string; moment_id: string }>(`
      select id, moment_id from relations where ${column} = ? and deleted_at is null`)
    .all(id)
  if (retired.length === 0) return 0
  tombstone(
    'relations',
    retired.map((relation) => relation.id),
    now,
  )
  invalidateMomentRelations(
    retired.map((relation) => relation.moment_id),
    now,
  )
  log.debug('Relations deleted', { [column]: id, count: retired.length })
  return retired.length
}
