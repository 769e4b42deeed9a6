import type { Answer, Question, SpellingTasks } from './spelling-program.ts'
import { startWorker, type WorkerProcess } from './workers.ts'

export { availableLanguages } from './dictionaries.ts'

type Argument<T extends keyof SpellingTasks> = Parameters<SpellingTasks[T]>[0]
type Result<T extends keyof SpellingTasks> = Awaited<ReturnType<SpellingTasks[T]>>

export interface Spelling {
  /** Codes without a dictionary are passed over. */
  setLanguages(languages: string[]): Promise<void>
  misspelled(words: string[]): Promise<string[]>
  /** The likeliest words first. */
  suggest(word: string): Promise<string[]>
  /** The user's own words, which are right from now on. */
  setOwnWords(words: string[]): Promise<void>
}

/** Nothing is loaded before there are words to check, and nothing ever holds up this process. */
export function createSpelling(): Spelling {
  const waiting = new Map<number, (answer: Answer) => void>()
  let languages = ['en-US']
  let ownWords: string[] = []
  let checker: WorkerProcess<Question, Answer> | undefined
  let questions = 0

  function startChecker(): void {
    checker = startWorker('shell/spelling-program', { name: 'orvale-spelling' })
    checker.onMessage((answer) => waiting.get(answer.id)?.(answer))
    checker.onExit(() => {
      checker = undefined // the next question starts another one
      for (const [id, settle] of waiting) settle({ id, error: 'The spelling checker ended unexpectedly' })
    })
    ask('setLanguages', languages).catch(() => {}) // then every word counts as right
    ask('setOwnWords', ownWords).catch(() => {})
  }

  function ask<T extends keyof SpellingTasks>(task: T, argument: Argument<T>): Promise<Result<T>> {
    if (!checker) startChecker()
    const id = questions++
    return new Promise((resolve, reject) => {
      waiting.set(id, (answer) => {
        waiting.delete(id)
        if ('error' in answer) reject(new Error(answer.error))
        else resolve(answer.result as Result<T>)
      })
      checker?.postMessage({ id, task, argument })
    })
  }

  return {
    setLanguages: async (next) => {
      languages = next
      if (checker) await ask('setLanguages', next)
    },
    misspelled: (words) => ask('misspelled', words),
    suggest: (word) => ask('suggest', word),
    setOwnWords: async (next) => {
      ownWords = next
      if (checker) await ask('setOwnWords', next)
    },
  }
}
