/*
 * Passes requests for entry analyses straight to the database function.
 */
import { getByEntryIds } from '../../db-ops/entry-analysis.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'

export function registerEntryAnalysisHandlers(): void {
  handleWhenUnlocked('db:entryAnalysis:getByEntryIds', getByEntryIds)
}
