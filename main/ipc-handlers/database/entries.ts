/*
 * Handles reading, saving, finishing and deleting entries, plus two requests for development. The
 * database change comes first, and then the background work is adjusted to it: finished entries
 * are scheduled for analysis, while deleted or reopened ones are cancelled. Deleting an entry also
 * stops replies in its reflections. The analysis manager may be absent, in which case the stored
 * change stands and the scheduling is skipped.
 */
import { isDev } from '#config/environment.ts'
import { getAnalysisManager } from '../../analysis/analysis-manager.ts'
import { getReflectionTurnManager } from '../../chat/turn-manager.ts'
import * as entries from '../../db-ops/entries.ts'
import { listLiveEntryReflectionIds } from '../../db-ops/entry-reflections.ts'
import { loadDemoEntries } from '../../demo/load-demo-entries.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import { entryUpsertSchema, finishOldestUnfinishedEntriesSchema } from './schemas.ts'

export function registerEntriesHandlers(): void {
  handleWhenUnlocked('db:entries:getByDate', { resultWhenLocked: null }, entries.getEntryByDate)
  handleWhenUnlocked('db:entries:getById', { resultWhenLocked: null }, entries.getEntryById)
  handleWhenUnlocked('db:entries:getMetadataInRange', { resultWhenLocked: [] }, entries.getEntriesMetadataInRange)
  handleWhenUnlocked(
    'db:entries:getImagePreviewsInRange',
    { resultWhenLocked: [] },
    entries.getEntriesImagePreviewsInRange,
  )
  handleWhenUnlocked('db:entries:getOldestDate', { resultWhenLocked: null }, entries.getOldestEntryDate)
  handleWhenUnlocked('db:entries:pickRandomDate', { resultWhenLocked: null }, entries.pickRandomEntryDate)
  handleWhenUnlocked('db:entries:getStaleDrafts', { resultWhenLocked: [] }, entries.getStaleDraftEntries)

  handleWhenUnlocked('db:entries:upsert', { errorWhenLocked: 'Not authenticated' }, (draft) =>
    entries.upsertEntry(parseIpcPayload('db:entries:upsert', entryUpsertSchema, draft)),
  )

  handleWhenUnlocked('db:entries:delete', { errorWhenLocked: 'Entry not found' }, (id) => {
    // The ids must be collected before the deletion, while the reflections of the entry are still
    // live.
    const reflectionIds = listLiveEntryReflectionIds(id)
    const deletion = entries.softDeleteEntry(id)
    getAnalysisManager()?.cancelEntry(id)
    for (const reflectionId of reflectionIds) getReflectionTurnManager().abortTurn(reflectionId)
    return deletion
  })

  handleWhenUnlocked('db:entries:markFinished', { errorWhenLocked: 'Entry not found' }, (id, finished, updatedAt) => {
    // `updatedAt` is used only when the entry is finished. Reopening it resets its analysis and
    // then cancels any that is scheduled.
    if (finished) {
      entries.markEntryFinished(id, updatedAt)
      getAnalysisManager()?.scheduleFinishedEntry(id)
    } else {
      entries.resetEntryAnalysis(id)
      getAnalysisManager()?.cancelEntry(id)
    }
    return { success: true }
  })

  handleWhenUnlocked('db:entries:markManyFinished', (ids) => {
    // Anything but a filled list counts as a success with nothing to do, so the database is not
    // touched.
    if (!Array.isArray(ids) || ids.length === 0) return { success: true, count: 0 }
    const finished = entries.markEntriesFinished(ids)
    // Schedules the ids that the database function returns, not those that were sent. If 5 ids are
    // sent and 3 come back as finished, 3 are scheduled.
    if (finished.count > 0) getAnalysisManager()?.scheduleFinishedEntries(finished.finishedEntryIds)
    return finished
  })

  handleWhenUnlocked(
    'db:entries:loadDemo',
    { errorWhenLocked: 'The journal must be unlocked before loading demo entries.' },
    () => {
      // Checked before anything is loaded, so outside development the journal stays unchanged.
      if (!isDev) throw new Error('Demo entries are available only in development.')
      // The reflection ids are needed only to stop replies below, so they are left out of the
      // answer.
      const { reflectionIds, ...demo } = loadDemoEntries()
      for (const id of demo.entryIds) getAnalysisManager()?.cancelEntry(id)
      for (const id of reflectionIds) getReflectionTurnManager().abortTurn(id)
      return demo
    },
  )

  handleWhenUnlocked(
    'db:entries:finishOldestUnfinished',
    { errorWhenLocked: 'The journal must be unlocked before finishing entries.' },
    (limit) => {
      if (!isDev) throw new Error('Oldest-entry finishing is available only in development.')
      // The limit comes from the page, so it is checked before it decides how many entries are
      // finished.
      const count = parseIpcPayload('db:entries:finishOldestUnfinished', finishOldestUnfinishedEntriesSchema, limit)
      const finished = entries.finishOldestUnfinishedEntries(count)
      if (finished.count > 0) getAnalysisManager()?.scheduleFinishedEntries(finished.finishedEntryIds)
      return finished
    },
  )
}
