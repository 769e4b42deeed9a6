/*
 * Tests the request handlers for journal data, analysis and sync together, by sending requests
 * through answerRequest to a test journal. The handlers are registered once, and the tests then
 * add the rows they need and compare answers, errors or recorded calls. The analysis manager is
 * shared by the tests, which replace some of its methods with spies, so that no real analysis has
 * to run. The spell checker is a mock for the same reason.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { type AnalysisManager, initAnalysisManager } from '../../analysis/analysis-manager.ts'
import { getReflectionTurnManager } from '../../chat/turn-manager.ts'
import { clearDEK } from '../../crypto/unlocked-key.ts'
import { closeDatabase, getDatabase, NO_OPEN_JOURNAL } from '../../db/connection.ts'
import { answerRequest } from '../../ipc/requests.ts'
import { applySpellcheckerLanguages } from '../../window/spelling.ts'
import { registerAnalysisHandlers } from '../analysis.ts'
import { registerSyncManagerHandlers } from '../sync.ts'
import { registerChangeMomentsHandlers } from './change-log.ts'
import { registerEntriesHandlers } from './entries.ts'
import { registerEntryAnalysisHandlers } from './entry-analysis.ts'
import { registerEntryReflectionsHandlers } from './entry-reflections.ts'
import { registerMomentsHandlers } from './moments.ts'
import { registerPinnedHandlers } from './pinned.ts'
import { registerRelationsHandlers } from './relations.ts'
import { registerSettingsHandlers } from './settings.ts'
import { registerThreadsHandlers } from './threads.ts'

vi.mock('../../window/spelling.ts', () => ({ applySpellcheckerLanguages: vi.fn(), applyOwnSpellingWords: vi.fn() }))

const request = (channel: string, ...args: unknown[]) => answerRequest(channel, args, {} as ShellWindow)

let analysis: AnalysisManager

// Registers the handlers once for the whole file. The manager is kept in a variable because the
// tests must spy on the instance that the handlers use.
beforeAll(() => {
  registerAnalysisHandlers()
  registerChangeMomentsHandlers()
  registerEntriesHandlers()
  registerEntryAnalysisHandlers()
  registerEntryReflectionsHandlers()
  registerMomentsHandlers()
  registerPinnedHandlers()
  registerRelationsHandlers()
  registerSettingsHandlers()
  registerSyncManagerHandlers()
  registerThreadsHandlers()
  analysis = initAnalysisManager(getAnalysisConfig())
})

useTestJournal()

test.each([
  ['closed', closeDatabase],
  // A locked journal's database can still be open, because a running sync cycle needs it.
  ['locked', clearDEK],
])("a journal that is %s can't be read or changed", async (_case, closeOrLock) => {
  // Runs before the first request, so the expectations below hold for both states: lists come back
  // empty, settings fall back to the defaults, and the other requests are rejected.
  closeOrLock()
  const day = '2026-03-01'
  await expect(request('db:entries:getByDate', day)).resolves.toBeNull()
  await expect(request('db:entries:getMetadataInRange', day, day)).resolves.toEqual([])
  await expect(request('db:pinned:list')).resolves.toEqual([])
  // The empty answer keeps the shape of a page of moments, with null as the cursor, so a caller
  // can read it like a filled one.
  await expect(request('db:moments:getAll')).resolves.toEqual({ moments: [], nextCursor: null })
  await expect(request('db:threads:getBrowseRows')).resolves.toEqual([])
  await expect(request('db:settings:get')).resolves.toMatchObject({ first_day_of_week: 'sunday' })
  // These channels get the same empty object as their argument. toThrow with a string looks for it
  // within the error message, so a message may contain more than the text given here.
  for (const [channel, error] of [
    ['db:entries:upsert', 'Not authenticated'],
    ['db:entries:delete', 'Entry not found'],
    ['db:entries:markFinished', 'Entry not found'],
    ['db:entries:loadDemo', 'The journal must be unlocked before loading demo entries.'],
    ['db:moments:delete', 'No active user'],
    ['db:threads:delete', 'No active user'],
    ['db:pinned:pin', 'Not authenticated'],
    ['db:settings:update', 'Not authenticated'],
    ['db:entryReflections:create', 'No active user'],
    ['analysis:retryPending', 'Unlock the journal to retry analysis.'],
    ['db:moments:getById', NO_OPEN_JOURNAL],
    ['db:threads:update', NO_OPEN_JOURNAL],
    ['db:relations:getAll', NO_OPEN_JOURNAL],
    ['db:entryAnalysis:getByEntryIds', NO_OPEN_JOURNAL],
    ['analysis:getOutdatedCount', NO_OPEN_JOURNAL],
  ] as const) {
    await expect(request(channel, {})).rejects.toThrow(error)
  }
  // Needs a list that isn't empty, because an empty one has nothing to finish and is answered with
  // success and a count of 0 in the next test.
  await expect(request('db:entries:markManyFinished', ['any'])).rejects.toThrow(NO_OPEN_JOURNAL)
  await expect(request('db:changeMoments:consume')).resolves.toEqual([])
})

test('finishing an entry schedules its analysis, and reopening or deleting it cancels the analysis', async () => {
  // One list for all spies, so that the final comparison also checks the order of calls across the
  // methods.
  const calls: unknown[][] = []
  for (const method of ['scheduleFinishedEntry', 'scheduleFinishedEntries', 'cancelEntry'] as const) {
    // Replaces the method instead of only watching it, so that no analysis is scheduled. The cast
    // is needed because push returns a number, which isn't what these methods return.
    vi.spyOn(analysis, method).mockImplementation((ids: unknown) => calls.push([method, ids]) as never)
  }
  vi.spyOn(getReflectionTurnManager(), 'abortTurn').mockImplementation((id) => calls.push(['abortTurn', id]) as never)
  const entry_id = addRow('entries', { content: '[]' })
  const chat = addRow('chats', { entry_id })
  await request('db:entries:markFinished', entry_id, true)
  await request('db:entries:markFinished', entry_id, false)
  // Works because the line before reopened the entry. Finishing the same entry again, as in the
  // next request, reports its id as a conflict.
  await request('db:entries:markManyFinished', [entry_id])
  await expect(request('db:entries:markManyFinished', [entry_id])).resolves.toMatchObject({ conflictIds: [entry_id] })
  await expect(request('db:entries:markManyFinished', [])).resolves.toEqual({ success: true, count: 0 })
  await request('db:entries:delete', entry_id)
  // Neither the conflict nor the empty list may add a call, so scheduleFinishedEntries appears
  // once. Deleting the entry cancels its analysis first and then aborts the turn of the chat that
  // belongs to it.
  expect(calls).toEqual([
    ['scheduleFinishedEntry', entry_id],
    ['cancelEntry', entry_id],
    ['scheduleFinishedEntries', [entry_id]],
    ['cancelEntry', entry_id],
    ['abortTurn', chat],
  ])
})

test('older analyses can only be repeated while no analysis is running', async () => {
  const entry_id = addRow('entries', { content: '[]', is_finished: true })
  // An analysis that is done with version 6 counts as outdated here, which the count of 1 below
  // confirms.
  addRow('entry_analysis', { entry_id, status: 'done', version: 6 })
  const isBusy = vi.spyOn(analysis, 'hasScheduledAnalysisWork').mockReturnValue(true)
  await expect(request('analysis:resetOutdated')).resolves.toMatchObject({ success: false, resetCount: 0 })
  // The count is still 1, so the refused reset left the row alone. After the reset that succeeds,
  // it is 0.
  await expect(request('analysis:getOutdatedCount')).resolves.toEqual({ count: 1 })
  isBusy.mockReturnValue(false)
  await expect(request('analysis:resetOutdated')).resolves.toEqual({ success: true, resetCount: 1 })
  await expect(request('analysis:getOutdatedCount')).resolves.toEqual({ count: 0 })
})

test('a new reflection gets the default persona if the chosen one was deleted', async () => {
  // The row still exists and only has a deletion time, so finding the id in the table is not
  // enough to accept the persona.
  const persona_id = addRow('reflection_personas', { deleted_at: '2026-01-01T00:00:00.000Z' })
  const reflection = { entry_id: addRow('entries', {}), model: 'kimi-k3-1-pro', persona_id, prompt: 'Why?' }
  await expect(request('db:entryReflections:create', reflection)).resolves.toMatchObject({
    reflection: { persona_id: 'builtin:default' },
  })
})

test('only new languages are passed to the spell checker, and invalid settings change nothing', async () => {
  await request('db:settings:update', { first_day_of_week: 'monday' })
  // Nothing in this file clears the mock, so a test above that applied languages could make this
  // check fail.
  expect(applySpellcheckerLanguages).not.toHaveBeenCalled()
  await request('db:settings:update', { spellchecker_languages: ['de'] })
  expect(applySpellcheckerLanguages).toHaveBeenCalledWith(['de'])
  await expect(request('db:settings:update', { spellchecker_languages: ['xx'] })).rejects.toThrow('Invalid payload')
  // The languages are stored as JSON text. The value from the last valid update must still be
  // there after the refused one.
  expect(getDatabase().prepare('select spellchecker_languages from settings').pluck().get()).toBe('["de"]')
})

test('without a sync manager, unsynced rows are counted, and requests to sync fail', async () => {
  addRow('entries', { sync_status: 'dirty' })
  const unsynced = (await request('sync:countUnsynced')) as { counts: Record<string, number> }
  // Tables without unsynced rows are listed too, with 0, as moments shows. The number of keys must
  // be changed here when a table is added to the counts or removed from them.
  expect([Object.keys(unsynced.counts).length, unsynced.counts.entries, unsynced.counts.moments]).toEqual([17, 1, 0])
  await expect(request('sync:getStatus')).resolves.toEqual({ status: 'idle', lastSyncCompletedAt: null })
  const failed = { success: false, outcome: 'failed' }
  await expect(request('sync:retryJournalUpdate')).resolves.toEqual(failed)
  // Only forceSync answers with a text for the user; retryJournalUpdate gives the same failure
  // without one.
  const error = "Orvale couldn't sync right now. Please try again."
  await expect(request('sync:forceSync')).resolves.toEqual({ ...failed, error })
})
