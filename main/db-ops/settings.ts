/** The preferences that travel with the journal: one row, which exists once the user changed something. */

import { z } from 'zod'
import type { SettingsRow } from '#db/records/journal.ts'
import { createLogger } from '#services/logging/logger.ts'
import { DEFAULT_SETTINGS, type SettingsSnapshot } from '#shared/settings.ts'
import { getDatabase } from '../db/connection.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

const log = createLogger('DB:Settings')

/** Finds the row. Its id differs on devices that made it apart from each other. */
export const LOCAL_SETTINGS_SCOPE = 'settings'

export function getSettings(): SettingsSnapshot {
  const row = storedRow()
  return row ? { ...row, spellchecker_languages: readableLanguages(row) } : DEFAULT_SETTINGS
}

/** For the start, which leaves the spelling alone when they can't be read: then this throws. */
export const readSpellcheckerLanguages = (): string[] => languagesOf(storedRow())

type StoredSettings = Pick<SettingsRow, keyof SettingsSnapshot>

function storedRow(): StoredSettings | undefined {
  return getDatabase()
    .prepare<[string], StoredSettings>(`
      select first_day_of_week, spellchecker_languages, display_name from settings where local_scope = ?`)
    .get(LOCAL_SETTINGS_SCOPE)
}

function languagesOf(row: StoredSettings | undefined): string[] {
  if (!row?.spellchecker_languages) return DEFAULT_SETTINGS.spellchecker_languages
  return z.array(z.string()).parse(JSON.parse(row.spellchecker_languages))
}

function readableLanguages(row: StoredSettings): string[] {
  try {
    return languagesOf(row)
  } catch (error) {
    log.error('Failed to parse spellchecker_languages', { error })
    return DEFAULT_SETTINGS.spellchecker_languages
  }
}

/** What the change leaves out stays as it is. */
export function upsertSettings(change: Partial<SettingsSnapshot>): SettingsSnapshot {
  const now = nextWriteTime()
  const languages = change.spellchecker_languages
  const columns = { ...change, spellchecker_languages: languages && JSON.stringify(languages) }
  const id = getDatabase()
    .prepare<[string], string>('select id from settings where local_scope = ?')
    .pluck()
    .get(LOCAL_SETTINGS_SCOPE)
  if (id) updateRow('settings', id, columns, now)
  else insertRow('settings', { ...columns, local_scope: LOCAL_SETTINGS_SCOPE }, now)
  log.debug(id ? 'Settings updated' : 'Settings created', { keys: Object.keys(change) })
  notifyLocalWrite('settings')
  return getSettings()
}
