// Checks spelling in a process of its own: loading a dictionary or finding suggestions takes up to a tenth of a second.
import { type Hunspell, loadModule } from 'hunspell-asm'
import { loadDictionary } from './dictionaries.ts'

/** Suggestions for a long word take seconds, and what is this long is hardly a word. */
const LONGEST_WORD = 50
const MOST_SUGGESTIONS = 5

interface Checker {
  dictionary: Hunspell
  /** Matches a word that is written as the language is. */
  script: RegExp
}

/** Stays loaded, since the languages are set at every unlock and the library gives no memory back. */
const loaded = new Map<string, Checker>()
let library: ReturnType<typeof loadModule> | undefined

let checkers: Checker[] = []
let ownWords = new Set<string>()

const tasks = {
  async setLanguages(languages: string[]): Promise<void> {
    const next: Checker[] = []
    for (const language of new Set(languages)) {
      const checker = loaded.get(language) ?? (await load(language))
      if (checker) next.push(checker)
    }
    checkers = next
  },

  /** A word is right when it is so in any of the languages, and when none of them has its script. */
  misspelled(words: string[]): string[] {
    return words.filter((word) => {
      if (isKnown(word)) return false
      const ofItsScript = checkers.filter(({ script }) => script.test(word))
      return ofItsScript.length > 0 && !ofItsScript.some(({ dictionary }) => dictionary.spell(word))
    })
  },

  /** The best ones of each language take turns. */
  suggest(word: string): string[] {
    if (word.length > LONGEST_WORD) return []
    const lists = checkers.map(({ dictionary }) => dictionary.suggest(word))
    const inTurns = lists.flatMap((list, place) =>
      list.map((text, rank) => ({ text, order: rank * lists.length + place })),
    )
    const texts = inTurns.sort((a, b) => a.order - b.order).map(({ text }) => text)
    return [...new Set(texts)].slice(0, MOST_SUGGESTIONS)
  },

  setOwnWords(words: string[]): void {
    ownWords = new Set(words)
  },
}

async function load(language: string): Promise<Checker | null> {
  const files = loadDictionary(language)
  if (!files) return null
  library ??= loadModule()
  const { create, mountBuffer } = await library
  const dictionary = create(mountBuffer(files.aff), mountBuffer(files.dic))
  const checker = { dictionary, script: scriptOf(language) }
  loaded.set(language, checker)
  return checker
}

/** Korean's own name stands for two scripts, of which words use one. */
function scriptOf(language: string): RegExp {
  const { script = 'Latn' } = new Intl.Locale(language).maximize()
  return new RegExp(`\\p{Script=${script === 'Kore' ? 'Hang' : script}}`, 'u')
}

/** One's own word may also begin a sentence. */
function isKnown(word: string): boolean {
  return word.length > LONGEST_WORD || ownWords.has(word) || ownWords.has(word.toLowerCase())
}

export type SpellingTasks = typeof tasks
export interface Question {
  id: number
  task: keyof SpellingTasks
  argument: unknown
}
export type Answer = { id: number; result: unknown } | { id: number; error: string }

// In order, so that words are checked in the languages that were set before.
let last: Promise<unknown> = Promise.resolve()
process.on('message', (question: Question) => {
  last = last.then(async () => process.send?.(await answer(question)))
})
process.on('disconnect', () => process.exit())
// Node.js would answer it with a debugger that every user of this machine can connect to, and the words are the journal's.
process.on('SIGUSR1', () => {})

async function answer({ id, task, argument }: Question): Promise<Answer> {
  try {
    return { id, result: await tasks[task](argument as never) }
  } catch (error) {
    return { id, error: String(error) }
  }
}
