import type { SettingsRow } from '#db/records/journal.ts'

export interface SettingsSnapshot {
  first_day_of_week: SettingsRow['first_day_of_week']
  spellchecker_languages: string[]
  display_name: string | null
}

export const DEFAULT_SETTINGS: SettingsSnapshot = {
  first_day_of_week: 'sunday',
  spellchecker_languages: ['en-US'],
  display_name: null,
}

export const DISPLAY_NAME_MAX_LENGTH = 64

/** Returns the text on one line. Pasted names can contain line breaks. */
export const collapseLineBreaks = (text: string) => text.replace(/[\r\n]+/g, ' ').trim()

/** The languages that the user can choose for the spell checker, in the order of the menu. */
export const SPELLCHECK_LANGUAGE_CODES = [
  'en-US',
  'en-GB',
  'en-AU',
  'en-CA',
  'fr',
  'fr-FR',
  'de',
  'de-DE',
  'es',
  'es-ES',
  'es-419',
  'it',
  'it-IT',
  'pt-BR',
  'pt-PT',
  'nl',
  'pl',
  'cs',
  'da',
  'sv',
  'nb',
  'fi',
  'el',
  'hu',
  'ro',
  'sk',
  'sl',
  'hr',
  'bg',
  'uk',
  'et',
  'lv',
  'lt',
  'ru',
  'tr',
  'vi',
  'id',
  'ko',
  'fa',
  'he',
  'hi',
  'ta',
  'tg',
  'af',
  'sq',
  'hy',
  'eu',
  'ca',
  'fo',
  'gl',
  'ka',
  'sh',
]
