import type { RelationRow } from '#db/records/memory.ts'
import type { RelationLink, ResolvedRelation } from '../relations.ts'

export interface RelationRequests {
  'db:relations:getAll': () => RelationLink[]
  'db:relations:getByEntryId': (entryId: string) => RelationRow[]
  'db:relations:getByEntryIdResolved': (entryId: string) => ResolvedRelation[]
}
