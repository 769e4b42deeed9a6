import { existsSync, readFileSync, rmSync } from 'node:fs'
import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import { addOwnWords, readOwnWords } from '../db-ops/own-words.ts'
import { getOwnWordsPath } from '../paths.ts'
import { applyOwnSpellingWords } from './spelling.ts'

const log = createLogger('Spellchecker')

/**
 * Makes the spelling checker accept the words that the user has added to the dictionary. Called when a journal is
 * opened.
 */
export function importAndApplyOwnSpellingWords(): void {
  try {
    importOwnWordsFile()
    applyOwnSpellingWords(readOwnWords())
  } catch (error) {
    log.warn('Failed to apply the words of the journal', { error: getErrorMessage(error) })
  }
}

/** Removes the user's words from memory whenever the journal is locked. */
export function forgetOwnSpellingWordsWhenLocked(): void {
  onAppStateChanged(({ appState }) => {
    if (appState === 'APP_LOCKED') applyOwnSpellingWords([])
  })
}

/** Moves the user's words into the journal's database. Earlier versions stored them in a file that isn't encrypted. */
function importOwnWordsFile() {
  const file = getOwnWordsPath()
  if (!existsSync(file)) return
  addOwnWords(readFileSync(file, 'utf8').split('\n').filter(Boolean))
  rmSync(file)
}
