import type { RelationRow } from '#db/records/memory.ts'

export type RelationLink = Pick<RelationRow, 'entry_id' | 'thread_id' | 'moment_id'>

/** A relation with the names at both ends; a name is null when its moment or thread is gone. */
export interface ResolvedRelation {
  id: string
  moment_id: string
  moment_name: string | null
  thread_id: string
  thread_name: string | null
  thread_type: string | null
}
