/**
 * The first prompt of a reflection on its way from the screen that began it to the one that shows it. Until it is stored, it
 * also stays in the journal as what was typed for a new reflection, so that nothing on the way can lose it.
 */

import { chatsRepository } from '../../data/repositories.ts'

let stashed: { reflectionId: string; text: string } | undefined

/** Until the last one is stored, or given back. */
let underway = Promise.resolve()
let settle = () => {}
const PATIENCE_MS = 3000

export function stashFirstPrompt(reflectionId: string, text: string): void {
  stashed = { reflectionId, text }
  underway = new Promise((resolve) => {
    settle = resolve
    setTimeout(resolve, PATIENCE_MS)
  })
}

/** Answers it once, and only to its own reflection. */
export function takeFirstPrompt(reflectionId: string): string | undefined {
  if (stashed?.reflectionId !== reflectionId) return undefined
  const { text } = stashed
  stashed = undefined
  return text
}

export function settleFirstPrompt(isStored: boolean): void {
  if (isStored) saveNewChatDraft('')
  settle()
}

/** Whoever begins the next reflection at once must not find the question there that has just been sent. */
export const readNewChatDraft = () => underway.then(chatsRepository.getNewChatDraft)

/** Requests arrive in the order in which they were sent, so the last text stays. */
export function saveNewChatDraft(text: string): void {
  chatsRepository.saveNewChatDraft(text).catch(() => {}) // the text is still on the screen
}
