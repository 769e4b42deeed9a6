/**
 * The settings that are synced with the journal. They are in one row, which is added when the user first changes a
 * setting.
 */

import { z } from 'zod'
import type { SettingsRow } from '#db/records/journal.ts'
import { createLogger } from '#services/logging/logger.ts'
import { DEFAULT_SETTINGS, type SettingsSnapshot } from '#shared/settings.ts'
import { getDatabase } from '../db/connection.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

const log = createLogger('DB:Settings')

/**
 * The `local_scope` of the only row in the settings table. The row is found by this value and not by its id, because
 * two devices may have created the row with different ids.
 */
export const LOCAL_SETTINGS_SCOPE = 'settings'

export function getSettings(): SettingsSnapshot {
  const row = getSettingsRow()
  if (!row) return DEFAULT_SETTINGS
  return { ...row, spellchecker_languages: parseLanguagesOrDefault(row) }
}

/**
 * Returns the languages for the spelling checker. Throws if the stored value can't be parsed; the caller then leaves
 * the spelling checker as it is.
 */
export function readSpellcheckerLanguages(): string[] {
  return parseLanguages(getSettingsRow())
}

type StoredSettings = Pick<SettingsRow, keyof SettingsSnapshot>

function getSettingsRow(): StoredSettings | undefined {
  return getDatabase()
    .prepare<[string], StoredSettings>(`
      select first_day_of_week, spellchecker_languages, display_name from settings where local_scope = ?`)
    .get(LOCAL_SETTINGS_SCOPE)
}

function parseLanguages(row: StoredSettings | undefined): string[] {
  if (!row?.spellchecker_languages) return DEFAULT_SETTINGS.spellchecker_languages
  return z.array(z.string()).parse(JSON.parse(row.spellchecker_languages))
}

function parseLanguagesOrDefault(row: StoredSettings): string[] {
  try {
    return parseLanguages(row)
  } catch (error) {
    log.error('Failed to parse spellchecker_languages', { error })
    return DEFAULT_SETTINGS.spellchecker_languages
  }
}

export function upsertSettings(change: Partial<SettingsSnapshot>): SettingsSnapshot {
  const now = nextWriteTime()
  const languages = change.spellchecker_languages
  const columns = { ...change, spellchecker_languages: languages && JSON.stringify(languages) }
  const settingsId = getDatabase()
    .prepare<[string], string>('select id from settings where local_scope = ?')
    .pluck()
    .get(LOCAL_SETTINGS_SCOPE)
  if (settingsId) updateRow('settings', settingsId, columns, now)
  else insertRow('settings', { ...columns, local_scope: LOCAL_SETTINGS_SCOPE }, now)
  log.debug(settingsId ? 'Settings updated' : 'Settings created', { keys: Object.keys(change) })
  notifyLocalWrite('settings')
  return getSettings()
}
