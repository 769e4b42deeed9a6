/*
 * Sends the two requests that open the journal and report its state through answerRequest, with an
 * empty object as the window. Each language case stores a setting, locks the database, opens it
 * again and checks what reached the spell checker. That function is a mock, whose recorded calls
 * are cleared before each test so that the cases don't add up.
 */
import { rmSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { lockDatabase } from '../../db/connection.ts'
import { answerRequest } from '../../ipc/requests.ts'
import { getUserCachePath } from '../../paths.ts'
import { applySpellcheckerLanguages } from '../../window/spelling.ts'
import { registerDatabaseHandlers } from './preparation.ts'

vi.mock('../../window/spelling.ts', () => ({ applySpellcheckerLanguages: vi.fn(), applyOwnSpellingWords: vi.fn() }))

registerDatabaseHandlers()
useTestJournal()
beforeEach(() => vi.mocked(applySpellcheckerLanguages).mockClear())

const request = (channel: string) => answerRequest(channel, [], {} as ShellWindow)

test.each([
  ['the stored languages', '["de-DE","en-GB"]', [['de-DE', 'en-GB']]],
  ['English if no languages are stored', null, [['en-US']]],
  ['nothing if the stored languages are damaged', '["de-', []],
])('opening the journal sets the spell checker to %s', async (_case, spellchecker_languages, applied) => {
  addRow('settings', { spellchecker_languages })
  lockDatabase()
  expect(await request('db:isInitialized')).toBe(false)
  expect(await request('db:init')).toEqual({ success: true, restored: false })
  expect(await request('db:isInitialized')).toBe(true)
  // Each recorded call is an array of arguments, so flattening one level leaves the language
  // lists: one call with ['en-US'] gives [['en-US']], and no call gives [].
  expect(vi.mocked(applySpellcheckerLanguages).mock.calls.flat()).toEqual(applied)
})

test('no journal is opened if the device has no user', async () => {
  rmSync(getUserCachePath())
  expect(await request('db:init')).toEqual({
    success: false,
    reason: 'database_open_failed',
    error: 'Cannot initialize database - no user cache found',
    recoveryStarted: false,
  })
})
