import { existsSync, readFileSync, rmSync } from 'node:fs'
import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
import { addOwnWords, readOwnWords } from '../db-ops/own-words.ts'
import { getOwnWordsPath } from '../paths.ts'
import { applyOwnWords } from './spelling.ts'

const log = createLogger('Spellchecker')

/** When a journal is opened. */
export function applyStoredOwnWords(): void {
  try {
    takeInOwnWordsFile()
    applyOwnWords(readOwnWords())
  } catch (error) {
    log.warn('Failed to apply the words of the journal', { error: errorText(error) })
  }
}

/** Earlier versions kept the words in a file that everyone could read. */
function takeInOwnWordsFile() {
  const file = getOwnWordsPath()
  if (!existsSync(file)) return
  addOwnWords(readFileSync(file, 'utf8').split('\n').filter(Boolean))
  rmSync(file)
}
