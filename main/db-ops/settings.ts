import { db } from '#main/db/connection.ts'

/** Marks the one settings row of a journal. */
export const LOCAL_SETTINGS_SCOPE = 'settings'

const DEFAULT_SPELLCHECKER_LANGUAGES = ['en-US']

export function readSpellcheckerLanguages(): string[] {
  const stored = db()
    .prepare<[string], string | null>('select spellchecker_languages from settings where local_scope = ?')
    .pluck()
    .get(LOCAL_SETTINGS_SCOPE)
  return stored ? JSON.parse(stored) : DEFAULT_SPELLCHECKER_LANGUAGES
}
