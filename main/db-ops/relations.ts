/** Reads and deletes relations, which link moments to threads. The analysis creates them (`analysis-threads.ts`). */

import type { RelationRow, ThreadRow } from '#db/records/memory.ts'
import { fromStoredRow, type Stored } from '#db/records/stored.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { RelationLink, ResolvedRelation } from '#shared/relations.ts'
import { getDatabase } from '../db/connection.ts'
import { invalidateMomentRelations } from './invalidation.ts'
import { tombstone } from './records.ts'

const log = createLogger('DB:Relations')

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
    .map(fromStoredRow)
}

/**
 * Returns the relations of an entry with the names of their moments and threads. The name is null if the moment or
 * thread has been deleted.
 */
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

/** Returns the threads of each moment, ordered by name. Moments without threads are not in the map. */
export function getRelatedThreadsByMoment(momentIds: string[]): Map<string, RelatedThread[]> {
  const rows = getDatabase()
    .prepare<[string], RelatedThread & { moment_id: string }>(`
      select distinct moment_id, threads.id, name, type from relations
      join threads on threads.id = thread_id and threads.deleted_at is null
      where moment_id in (select value from json_each(?)) and relations.deleted_at is null
      order by lower(name), threads.id`)
    .all(JSON.stringify(momentIds))
  const threadsByMoment = new Map<string, RelatedThread[]>()
  for (const { moment_id, ...thread } of rows) {
    const threads = threadsByMoment.get(moment_id) ?? []
    threadsByMoment.set(moment_id, [...threads, thread])
  }
  return threadsByMoment
}

/**
 * Returns the ids of the threads to which an entry or a moment is linked. Before you delete their relations, call this
 * to get the threads for `deleteOrphanedThreads`.
 */
export function getLinkedThreadIds(column: 'entry_id' | 'moment_id', id: string): string[] {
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

/**
 * Deletes the relations of a moment or a thread. Also marks the affected moments, so that the analysis updates the links
 * to threads in their texts.
 */
function softDeleteRelationsWhere(column: 'moment_id' | 'thread_id', id: string, now: string): number {
  const relations = getDatabase()
    .prepare<[string], { id: string; moment_id: string }>(`
      select id, moment_id from relations where ${column} = ? and deleted_at is null`)
    .all(id)
  if (relations.length === 0) return 0
  const relationIds = relations.map((relation) => relation.id)
  const momentIds = relations.map((relation) => relation.moment_id)
  tombstone('relations', relationIds, now)
  invalidateMomentRelations(momentIds, now)
  log.debug('Relations deleted', { [column]: id, count: relations.length })
  return relations.length
}
