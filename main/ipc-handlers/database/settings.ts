import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { getSettings, upsertSettings } from '../../db-ops/settings.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle } from '../../ipc/requests.ts'
import { applySpellcheckerLanguages } from '../../window/spelling.ts'
import { settingsUpdateSchema } from './schemas.ts'

export function registerSettingsHandlers(): void {
  handle('db:settings:get', { resultWhenLocked: DEFAULT_SETTINGS }, getSettings)
  handle('db:settings:update', { errorWhenLocked: 'Not authenticated' }, (payload) => {
    const change = parseIpcPayload('db:settings:update', settingsUpdateSchema, payload)
    const settings = upsertSettings(change)
    if (change.spellchecker_languages) applySpellcheckerLanguages(change.spellchecker_languages)
    return settings
  })
}
