import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { readSpellcheckerLanguages } from '../db-ops/settings.ts'
import { applySpellcheckerLanguages } from './spelling.ts'

const log = createLogger('Spellchecker')

/**
 * Sets the spelling checker to the languages in the journal's settings. Called when a journal is opened, and when sync
 * has pulled new settings.
 */
export function applyStoredSpellcheckerLanguages(): void {
  try {
    applySpellcheckerLanguages(readSpellcheckerLanguages())
  } catch (error) {
    log.warn('Failed to apply the stored spellchecker settings', { error: getErrorMessage(error) })
  }
}
