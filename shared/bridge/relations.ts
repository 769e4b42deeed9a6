import type { RelationRow } from '#db/records/memory.ts'
import type { DayKey } from '../day-key.ts'
import type { RelationLink, ResolvedRelation } from '../relations.ts'

export interface RelationRequests {
  /** Returns the relations of the whole journal, or only those of the moments in a range of days. */
  'db:relations:getAll': (from?: DayKey, to?: DayKey) => RelationLink[]
  'db:relations:getByEntryId': (entryId: string) => RelationRow[]
  'db:relations:getByEntryIdResolved': (entryId: string) => ResolvedRelation[]
}
