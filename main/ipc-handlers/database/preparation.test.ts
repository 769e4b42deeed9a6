import { rmSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { lockDatabase } from '../../db/connection.ts'
import { answerRequest } from '../../ipc/requests.ts'
import { getUserCachePath } from '../../paths.ts'
import { applySpellcheckerLanguages } from '../../window/spelling.ts'
import { registerDatabaseHandlers } from './preparation.ts'

vi.mock('../../window/spelling.ts', () => ({ applySpellcheckerLanguages: vi.fn(), applyOwnWords: vi.fn() }))

registerDatabaseHandlers()
useTestJournal()
beforeEach(() => vi.mocked(applySpellcheckerLanguages).mockClear())

const ask = (channel: string) => answerRequest(channel, [], {} as ShellWindow)

test.each([
  ['the stored languages', '["de-DE","en-GB"]', [['de-DE', 'en-GB']]],
  ['English when none are stored', null, [['en-US']]],
  ['nothing when they can’t be read', '["de-', []],
])('the journal opens and checks spelling in %s', async (_case, spellchecker_languages, applied) => {
  addRow('settings', { spellchecker_languages })
  lockDatabase()
  expect(await ask('db:isInitialized')).toBe(false)
  expect(await ask('db:init')).toEqual({ success: true, restored: false })
  expect(await ask('db:isInitialized')).toBe(true)
  expect(vi.mocked(applySpellcheckerLanguages).mock.calls.flat()).toEqual(applied)
})

test('a device that belongs to nobody opens no journal', async () => {
  rmSync(getUserCachePath())
  expect(await ask('db:init')).toEqual({
    success: false,
    reason: 'database_open_failed',
    error: 'Cannot initialize database - no user cache found',
    recoveryStarted: false,
  })
})
