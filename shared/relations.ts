import type { RelationRow } from '#db/records/memory.ts'

export type RelationLink = Pick<RelationRow, 'entry_id' | 'thread_id' | 'moment_id'>

/** A relation with the names of its moment and its thread. The name of a deleted moment or thread is null. */
export interface ResolvedRelation {
  id: string
  moment_id: string
  moment_name: string | null
  thread_id: string
  thread_name: string | null
  thread_type: string | null
}
