import type { SpellingRequest, SpellingResponse, SpellingTasks } from './spelling-worker.ts'
import { startWorker, type WorkerProcess } from './workers.ts'

export { availableLanguages } from './dictionaries.ts'

type Argument<T extends keyof SpellingTasks> = Parameters<SpellingTasks[T]>[0]
type Result<T extends keyof SpellingTasks> = Awaited<ReturnType<SpellingTasks[T]>>

export interface Spelling {
  /** Sets the languages to check. Ignores codes for which there is no dictionary. */
  setLanguages(languages: string[]): Promise<void>
  findMisspelled(words: string[]): Promise<string[]>
  /** Returns suggestions for a misspelled word, the most likely one first. */
  suggest(word: string): Promise<string[]>
  /** Replaces the list of the user's own words, which count as correct. */
  setOwnWords(words: string[]): Promise<void>
}

/** Creates a spelling checker that works in a separate process. The process starts when there are words to check. */
export function createSpellingChecker(): Spelling {
  const pendingRequests = new Map<number, (response: SpellingResponse) => void>()
  let languages = ['en-US']
  let ownWords: string[] = []
  let worker: WorkerProcess<SpellingRequest, SpellingResponse> | undefined
  let nextId = 0

  function startSpellingWorker(): void {
    worker = startWorker('shell/spelling-worker', { name: 'orvale-spelling' })
    worker.onMessage((response) => pendingRequests.get(response.id)?.(response))
    worker.onExit(() => {
      worker = undefined // the next request starts a new process
      for (const [id, settle] of pendingRequests) settle({ id, error: 'The spelling checker ended unexpectedly' })
    })
    request('setLanguages', languages).catch(() => {}) // if this fails, every word counts as correct
    request('setOwnWords', ownWords).catch(() => {})
  }

  function request<T extends keyof SpellingTasks>(task: T, argument: Argument<T>): Promise<Result<T>> {
    if (!worker) startSpellingWorker()
    const id = nextId++
    return new Promise((resolve, reject) => {
      pendingRequests.set(id, (response) => {
        pendingRequests.delete(id)
        if ('error' in response) reject(new Error(response.error))
        else resolve(response.result as Result<T>)
      })
      worker?.postMessage({ id, task, argument })
    })
  }

  return {
    setLanguages: async (next) => {
      languages = next
      if (worker) await request('setLanguages', next)
    },
    findMisspelled: (words) => request('findMisspelled', words),
    suggest: (word) => request('suggest', word),
    setOwnWords: async (next) => {
      ownWords = next
      if (worker) await request('setOwnWords', next)
    },
  }
}
