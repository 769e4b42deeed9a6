/** Checks the spelling in the user's languages. The page underlines the misspelled words and shows the suggestions. */

import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { availableLanguages, createSpellingChecker, type Spelling } from '#shell/spelling.ts'
import { addOwnWords, readOwnWords } from '../db-ops/own-words.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow } from '../ipc/notices.ts'

const log = createLogger('Spellchecker')

let spelling: Spelling | null = null

function getSpelling(): Spelling {
  spelling ??= createSpellingChecker()
  return spelling
}

export const findMisspelledWords = (words: string[]) => getSpelling().findMisspelled(words)

/**
 * Sets the languages of the spelling checker. Doesn't wait for the result and never throws, because a journal can be
 * opened without a spelling checker.
 */
export function applySpellcheckerLanguages(requested: string[]): void {
  void applyLanguagesWithDictionaries(requested)
}

export function applyOwnSpellingWords(words: string[]): void {
  getSpelling()
    .setOwnWords(words)
    .then(() => desktop().recheckSpelling())
    .catch((error) => log.error('Failed to apply own words', { error: getErrorMessage(error) }))
}

async function applyLanguagesWithDictionaries(requested: string[]): Promise<void> {
  try {
    const available = availableLanguages()
    // If there is no dictionary for any of the languages, nothing is underlined. A dictionary of another language would
    // underline every word.
    const languages = requested.filter((code) => available.includes(code))
    if (languages.length < requested.length) {
      log.warn('Some spellchecker languages not available', { requested, using: languages })
    }
    await getSpelling().setLanguages(languages)
    desktop().recheckSpelling()
    log.debug('Spellchecker languages applied', { languages })
  } catch (error) {
    log.error('Failed to apply spellchecker languages', { error })
  }
}

/** Sends suggestions for a misspelled word to the page, which shows them in a menu. */
export async function sendSpellingSuggestions(
  window: ShellWindow,
  { word, x, y }: { word: string; x: number; y: number },
) {
  try {
    const dictionarySuggestions = await getSpelling().suggest(word)
    notifyWindow(window, 'spellcheck:context-menu', { x, y, dictionarySuggestions, misspelledWord: word })
  } catch (error) {
    log.warn('No spellings could be suggested', { error })
  }
}

export async function replaceMisspelling(window: ShellWindow, text: string): Promise<void> {
  const word = text.trim()
  if (word) await window.replaceClickedWord(word)
}

export function addWordToDictionary(text: string): void {
  const word = text.trim()
  if (!word) return
  addOwnWords([word])
  applyOwnSpellingWords(readOwnWords())
}
