/*
 * Passes requests for relations straight to the database functions. They name no substitute result
 * for a locked journal, so they fail then.
 */
import { getAllRelations, getRelationsByEntryId, getResolvedRelationsByEntryId } from '../../db-ops/relations.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'

export function registerRelationsHandlers(): void {
  handleWhenUnlocked('db:relations:getAll', getAllRelations)
  handleWhenUnlocked('db:relations:getByEntryId', getRelationsByEntryId)
  handleWhenUnlocked('db:relations:getByEntryIdResolved', getResolvedRelationsByEntryId)
}
