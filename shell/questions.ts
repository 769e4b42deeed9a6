import type { Question } from './wire.ts'

/** A page that draws nothing within this time is stuck. */
const DRAWING_MS = 1500

interface OpenQuestion {
  shown(): void
  answer(index: number | undefined): void
}

/** The message boxes and menus that one window's page shows at the moment. */
export class Questions {
  readonly #tellPage: (name: string, ...args: unknown[]) => unknown
  readonly #open = new Map<number, OpenQuestion>()
  #lastId = 0

  constructor(tellPage: (name: string, ...args: unknown[]) => unknown) {
    this.#tellPage = tellPage
  }

  get areOpen(): boolean {
    return this.#open.size > 0
  }

  /** Answers the chosen index, or undefined when the page could not show the question or went away over it. */
  ask(question: Question): Promise<number | undefined> {
    const id = ++this.#lastId
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        this.#tellPage('withdraw', id)
        answer(undefined)
      }, DRAWING_MS)
      const answer = (index: number | undefined) => {
        clearTimeout(timer)
        this.#open.delete(id)
        resolve(index)
      }
      this.#open.set(id, { shown: () => clearTimeout(timer), answer })
      this.#tellPage('ask', id, question)
    })
  }

  shown(id: number): void {
    this.#open.get(id)?.shown()
  }

  chosen(id: number, index: number): void {
    this.#open.get(id)?.answer(index)
  }

  pageGone(): void {
    for (const { answer } of [...this.#open.values()]) answer(undefined)
  }
}
