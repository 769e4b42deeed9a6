import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { getDatabase } from '../db/connection.ts'
import { getSettings, upsertSettings } from './settings.ts'

useTestJournal()

test('creates one row with the first change, and later changes only the given settings', () => {
  expect(getSettings()).toEqual(DEFAULT_SETTINGS)
  expect(upsertSettings({ display_name: 'Alma' })).toEqual({ ...DEFAULT_SETTINGS, display_name: 'Alma' })
  upsertSettings({ first_day_of_week: 'monday', spellchecker_languages: ['fr', 'fr'] })
  expect(upsertSettings({ display_name: null })).toEqual({
    first_day_of_week: 'monday',
    spellchecker_languages: ['fr', 'fr'],
    display_name: null,
  })
  expect(getDatabase().prepare('select sync_status from settings').pluck().all()).toEqual(['dirty'])
})

test.each(['[en', '{"a":1}'])('returns the default languages while the stored ones are invalid: %s', (stored) => {
  addRow('settings', { spellchecker_languages: stored, display_name: 'Alma' })
  expect(getSettings()).toEqual({ ...DEFAULT_SETTINGS, display_name: 'Alma' })
  expect(upsertSettings({ spellchecker_languages: ['de'] }).spellchecker_languages).toEqual(['de'])
})
