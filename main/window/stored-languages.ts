import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import { readSpellcheckerLanguages } from '../db-ops/settings.ts'
import { applySpellcheckerLanguages } from './spelling.ts'

const log = createLogger('Spellchecker')

/** When a journal is opened, and when other devices have changed its settings. */
export function applyStoredSpellcheckerLanguages(): void {
  try {
    applySpellcheckerLanguages(readSpellcheckerLanguages())
  } catch (error) {
    log.warn('Failed to apply the stored spellchecker settings', { error: errorText(error) })
  }
}
