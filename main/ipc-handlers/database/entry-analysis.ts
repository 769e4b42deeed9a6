import { getByEntryIds } from '../../db-ops/entry-analysis.ts'
import { handleWithJournal } from '../../ipc/requests.ts'

export function registerEntryAnalysisHandlers(): void {
  handleWithJournal('db:entryAnalysis:getByEntryIds', getByEntryIds)
}
