import type { PageDialog } from './messages.ts'

/** Milliseconds within which a page must draw a dialog. A slower page counts as stuck. */
const DRAW_TIMEOUT_MS = 1500

interface OpenDialog {
  stopTimer(): void
  close(index: number | undefined): void
}

/** The message boxes and menus that are open in a window. */
export class PageDialogs {
  readonly #sendToPage: (name: string, ...args: unknown[]) => unknown
  readonly #open = new Map<number, OpenDialog>()
  #lastId = 0

  constructor(sendToPage: (name: string, ...args: unknown[]) => unknown) {
    this.#sendToPage = sendToPage
  }

  get hasOpenDialog(): boolean {
    return this.#open.size > 0
  }

  /**
   * Shows a message box or menu. Returns the index of the chosen button, or undefined if the page is stuck or closes.
   */
  show(dialog: PageDialog): Promise<number | undefined> {
    const id = ++this.#lastId
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        this.#sendToPage('remove-dialog', id)
        close(undefined)
      }, DRAW_TIMEOUT_MS)
      const close = (index: number | undefined) => {
        clearTimeout(timer)
        this.#open.delete(id)
        resolve(index)
      }
      this.#open.set(id, { stopTimer: () => clearTimeout(timer), close })
      this.#sendToPage('show-dialog', id, dialog)
    })
  }

  handleShown(id: number): void {
    this.#open.get(id)?.stopTimer()
  }

  handleChoice(id: number, index: number): void {
    this.#open.get(id)?.close(index)
  }

  closeAll(): void {
    for (const { close } of [...this.#open.values()]) close(undefined)
  }
}
