import type { RelationRow } from '#db/records/memory.ts'
import type { DayKey } from '../day-key.ts'
import type { RelationLink, ResolvedRelation } from '../relations.ts'

export interface RelationRequests {
  /** Of the whole journal, or of the moments from a first to a last day. */
  'db:relations:getAll': (from?: DayKey, to?: DayKey) => RelationLink[]
  'db:relations:getByEntryId': (entryId: string) => RelationRow[]
  'db:relations:getByEntryIdResolved': (entryId: string) => ResolvedRelation[]
}
