import { isDev } from '#config/environment.ts'
import { getAnalysisManager } from '../../analysis/analysis-manager.ts'
import { getReflectionTurnManager } from '../../chat/turn-manager.ts'
import { getActiveUserId, NO_OPEN_JOURNAL } from '../../db/connection.ts'
import * as entries from '../../db-ops/entries.ts'
import { listLiveEntryReflectionIds } from '../../db-ops/entry-reflections.ts'
import { loadDemoEntries } from '../../demo/load-demo-entries.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle, requireActiveUser } from '../../ipc/requests.ts'
import { entryUpsertSchema, finishOldestUnfinishedEntriesSchema } from './schemas.ts'

export function registerEntriesHandlers(): void {
  handle('db:entries:getByDate', (day) => (getActiveUserId() ? entries.getEntryByDate(day) : null))
  handle('db:entries:getById', (id) => (getActiveUserId() ? entries.getEntryById(id) : null))
  handle('db:entries:getMetadataInRange', (from, to) =>
    getActiveUserId() ? entries.getEntriesMetadataInRange(from, to) : [],
  )
  handle('db:entries:getImagePreviewsInRange', (from, to) =>
    getActiveUserId() ? entries.getEntriesImagePreviewsInRange(from, to) : [],
  )
  handle('db:entries:getOldestDate', () => (getActiveUserId() ? entries.getOldestEntryDate() : null))
  handle('db:entries:pickRandomDate', (except) => (getActiveUserId() ? entries.pickRandomEntryDate(except) : null))
  handle('db:entries:getStaleDrafts', (beforeDay, updatedBefore) =>
    getActiveUserId() ? entries.getStaleDraftEntries(beforeDay, updatedBefore) : [],
  )

  handle('db:entries:upsert', (draft) => {
    requireActiveUser('Not authenticated')
    return entries.upsertEntry(parseIpcPayload('db:entries:upsert', entryUpsertSchema, draft))
  })

  handle('db:entries:delete', (id) => {
    requireActiveUser('Entry not found')
    const reflectionIds = listLiveEntryReflectionIds(id)
    const deletion = entries.softDeleteEntry(id)
    getAnalysisManager()?.cancelEntry(id)
    for (const reflectionId of reflectionIds) getReflectionTurnManager().abortTurn(reflectionId)
    return deletion
  })

  handle('db:entries:markFinished', (id, finished) => {
    requireActiveUser('Entry not found')
    if (finished) {
      entries.markEntryFinished(id)
      getAnalysisManager()?.scheduleFinishedEntry(id)
    } else {
      entries.resetEntryAnalysis(id)
      getAnalysisManager()?.cancelEntry(id)
    }
    return { success: true }
  })

  handle('db:entries:markManyFinished', (ids) => {
    if (!Array.isArray(ids) || ids.length === 0) return { success: true, count: 0 }
    requireActiveUser(NO_OPEN_JOURNAL)
    const finished = entries.markEntriesFinished(ids)
    if (finished.count > 0) getAnalysisManager()?.scheduleFinishedEntries(finished.finishedEntryIds)
    return finished
  })

  handle('db:entries:loadDemo', () => {
    if (!isDev) throw new Error('Demo entries are available only in development.')
    requireActiveUser('The journal must be unlocked before loading demo entries.')
    const { reflectionIds, ...demo } = loadDemoEntries()
    for (const id of demo.entryIds) getAnalysisManager()?.cancelEntry(id)
    for (const id of reflectionIds) getReflectionTurnManager().abortTurn(id)
    return demo
  })

  handle('db:entries:finishOldestUnfinished', (limit) => {
    if (!isDev) throw new Error('Oldest-entry finishing is available only in development.')
    requireActiveUser('The journal must be unlocked before finishing entries.')
    const count = parseIpcPayload('db:entries:finishOldestUnfinished', finishOldestUnfinishedEntriesSchema, limit)
    const finished = entries.finishOldestUnfinishedEntries(count)
    if (finished.count > 0) getAnalysisManager()?.scheduleFinishedEntries(finished.finishedEntryIds)
    return finished
  })
}
