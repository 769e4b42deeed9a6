// Checks spelling in a separate process, because loading a dictionary or finding suggestions blocks the process for up
// to 0.1 seconds.
import { type Hunspell, loadModule } from 'hunspell-asm'
import { loadDictionary } from './dictionaries.ts'

/** Longer words aren't checked. They are hardly real words, and finding suggestions for them takes seconds. */
const MAX_WORD_LENGTH = 50
const MAX_SUGGESTIONS = 5

interface Checker {
  dictionary: Hunspell
  /** Matches words in the script of the language, such as Latin or Cyrillic. */
  script: RegExp
}

/**
 * The checkers of all languages that have been used. They are kept, because the languages are set again at every unlock
 * and the library never frees the memory of a dictionary.
 */
const loadedCheckers = new Map<string, Checker>()
let library: ReturnType<typeof loadModule> | undefined

let activeCheckers: Checker[] = []
let ownWords = new Set<string>()

const tasks = {
  async setLanguages(languages: string[]): Promise<void> {
    const checkers: Checker[] = []
    for (const language of new Set(languages)) {
      const checker = loadedCheckers.get(language) ?? (await loadChecker(language))
      if (checker) checkers.push(checker)
    }
    activeCheckers = checkers
  },

  /**
   * Returns the misspelled words. A word is correct if it is in the dictionary of any language, or if none of the
   * languages uses its script.
   */
  findMisspelled(words: string[]): string[] {
    return words.filter((word) => {
      if (isAlwaysCorrect(word)) return false
      const relevantCheckers = activeCheckers.filter(({ script }) => script.test(word))
      return relevantCheckers.length > 0 && !relevantCheckers.some(({ dictionary }) => dictionary.spell(word))
    })
  },

  /** Returns the best suggestions. The languages take turns: first the best one of each, then the second best ones. */
  suggest(word: string): string[] {
    if (word.length > MAX_WORD_LENGTH) return []
    const suggestionsByLanguage = activeCheckers.map(({ dictionary }) => dictionary.suggest(word))
    const longestLength = Math.max(0, ...suggestionsByLanguage.map(({ length }) => length))
    const ranked = new Set<string>()
    for (let rank = 0; rank < longestLength; rank++) {
      for (const suggestions of suggestionsByLanguage) {
        const suggestion = suggestions[rank]
        if (suggestion !== undefined) ranked.add(suggestion)
      }
    }
    return [...ranked].slice(0, MAX_SUGGESTIONS)
  },

  setOwnWords(words: string[]): void {
    ownWords = new Set(words)
  },
}

async function loadChecker(language: string): Promise<Checker | null> {
  const dictionaryFiles = loadDictionary(language)
  if (!dictionaryFiles) return null
  library ??= loadModule()
  const { create, mountBuffer } = await library
  const dictionary = create(mountBuffer(dictionaryFiles.aff), mountBuffer(dictionaryFiles.dic))
  const checker = { dictionary, script: createScriptPattern(language) }
  loadedCheckers.set(language, checker)
  return checker
}

/**
 * Returns a pattern that matches the letters of a language's script, such as Latin or Cyrillic. For Korean, `Intl`
 * returns "Kore" (Hangul with Chinese characters). Patterns don't know this name, so use "Hang" (Hangul), the script of
 * Korean words.
 */
function createScriptPattern(language: string): RegExp {
  const { script = 'Latn' } = new Intl.Locale(language).maximize()
  const patternScript = script === 'Kore' ? 'Hang' : script
  return new RegExp(`\\p{Script=${patternScript}}`, 'u')
}

/**
 * Returns whether a word counts as correct even if no dictionary contains it. This applies to words that are too long
 * to be checked, and to the user's own words, even if they are capitalised at the beginning of a sentence.
 */
function isAlwaysCorrect(word: string): boolean {
  return word.length > MAX_WORD_LENGTH || ownWords.has(word) || ownWords.has(word.toLowerCase())
}

export type SpellingTasks = typeof tasks
export interface SpellingRequest {
  id: number
  task: keyof SpellingTasks
  argument: unknown
}
export type SpellingResponse = { id: number; result: unknown } | { id: number; error: string }

// Run one task after the other. Otherwise words could be checked before an earlier task has set the languages.
let previousTask: Promise<unknown> = Promise.resolve()
process.on('message', (request: SpellingRequest) => {
  previousTask = previousTask.then(async () => process.send?.(await runTask(request)))
})
process.on('disconnect', () => process.exit())
// By default, Node.js opens its debugger on this signal. Every user of this machine could then connect to it and read
// words of the journal.
process.on('SIGUSR1', () => {})

async function runTask({ id, task, argument }: SpellingRequest): Promise<SpellingResponse> {
  try {
    return { id, result: await tasks[task](argument as never) }
  } catch (error) {
    return { id, error: String(error) }
  }
}
