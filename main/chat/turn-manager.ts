/** Will run the replies of chats, at most one a chat. Until then no reply is ever under way. */
export class ReflectionTurnManager {
  hasActiveTurns(): boolean {
    return false
  }

  isAnswering(_chatId: string): boolean {
    return false
  }

  /** Forgets an ended reply, whose question has been asked anew. Tells whether there was one. */
  clearTerminalTurn(_chatId: string): boolean {
    return false
  }

  /** For when the journal is about to be locked: nothing of a reply that still runs is stored. */
  interruptActiveTurns(): void {}

  /** Tells whether the chat had a running reply. */
  abortTurn(_chatId: string): { success: boolean } {
    return { success: false }
  }
}

const manager = new ReflectionTurnManager()

export const getReflectionTurnManager = () => manager
