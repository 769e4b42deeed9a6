import { getAllRelations, getRelationsByEntryId, getResolvedRelationsByEntryId } from '../../db-ops/relations.ts'
import { handle } from '../../ipc/requests.ts'

export function registerRelationsHandlers(): void {
  handle('db:relations:getAll', getAllRelations)
  handle('db:relations:getByEntryId', getRelationsByEntryId)
  handle('db:relations:getByEntryIdResolved', getResolvedRelationsByEntryId)
}
