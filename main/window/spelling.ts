/** Spelling in the user's languages. The pages underline; here is what is right and what could have been meant. */

import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { availableLanguages, createSpelling, type Spelling } from '#shell/spelling.ts'
import { addOwnWords, readOwnWords } from '../db-ops/own-words.ts'
import { desktop } from '../desktop.ts'
import { notifyWindow } from '../ipc/notices.ts'

const log = createLogger('Spellchecker')

let checker: Spelling | null = null

function spelling(): Spelling {
  checker ??= createSpelling()
  return checker
}

export const findMisspelledWords = (words: string[]) => spelling().findMisspelled(words)

/** Never fails and keeps nobody waiting: a journal opens without a spelling checker too. */
export function applySpellcheckerLanguages(requested: string[]): void {
  void setLanguages(requested)
}

/** Right from now on. */
export function applyOwnWords(words: string[]): void {
  spelling()
    .setOwnWords(words)
    .then(() => desktop().recheckSpelling())
    .catch((error) => log.error('Failed to apply own words', { error: errorText(error) }))
}

async function setLanguages(requested: string[]): Promise<void> {
  try {
    const available = availableLanguages()
    // Where none of them has a dictionary here, nothing is underlined: in the wrong language everything would be.
    const languages = requested.filter((code) => available.includes(code))
    if (languages.length < requested.length) {
      log.warn('Some spellchecker languages not available', { requested, using: languages })
    }
    await spelling().setLanguages(languages)
    desktop().recheckSpelling()
    log.debug('Spellchecker languages applied', { languages })
  } catch (error) {
    log.error('Failed to apply spellchecker languages', { error })
  }
}

/** The window draws the menu of suggestions by itself. */
export async function offerSpellings(window: ShellWindow, { word, x, y }: { word: string; x: number; y: number }) {
  try {
    const dictionarySuggestions = await spelling().suggest(word)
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
  applyOwnWords(readOwnWords())
}
