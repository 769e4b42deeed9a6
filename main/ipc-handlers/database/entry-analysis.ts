import { getByEntryIds } from '../../db-ops/entry-analysis.ts'
import { handle } from '../../ipc/requests.ts'

export function registerEntryAnalysisHandlers(): void {
  handle('db:entryAnalysis:getByEntryIds', getByEntryIds)
}
