import { getAllRelations, getRelationsByEntryId, getResolvedRelationsByEntryId } from '../../db-ops/relations.ts'
import { handleWithJournal } from '../../ipc/requests.ts'

export function registerRelationsHandlers(): void {
  handleWithJournal('db:relations:getAll', getAllRelations)
  handleWithJournal('db:relations:getByEntryId', getRelationsByEntryId)
  handleWithJournal('db:relations:getByEntryIdResolved', getResolvedRelationsByEntryId)
}
