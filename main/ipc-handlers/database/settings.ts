/*
 * Reads and changes the settings. While the journal is locked, the page gets the defaults and
 * can't change anything.
 */
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { getSettings, upsertSettings } from '../../db-ops/settings.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import { applySpellcheckerLanguages } from '../../window/spelling.ts'
import { settingsUpdateSchema } from './schemas.ts'

export function registerSettingsHandlers(): void {
  handleWhenUnlocked('db:settings:get', { resultWhenLocked: DEFAULT_SETTINGS }, getSettings)
  handleWhenUnlocked('db:settings:update', { errorWhenLocked: 'Not authenticated' }, (payload) => {
    const change = parseIpcPayload('db:settings:update', settingsUpdateSchema, payload)
    const settings = upsertSettings(change)
    // Comes after saving, so languages that were refused or couldn't be saved don't reach the
    // spell checker. Without this key, it keeps its languages.
    if (change.spellchecker_languages) applySpellcheckerLanguages(change.spellchecker_languages)
    return settings
  })
}
