import type { MarkdownExportResult } from '../markdown-export.ts'
import type { WindowState } from '../window-state.ts'

export interface ShellRequests {
  'shell:openExternal': (url: string) => void
  /**
   * Returns a document that proves which program the AI service runs (attestation). The client library of the AI
   * service defines the format of this document.
   */
  'shell:getAiVerificationDocument': () => unknown
  'shell:exportJournalMarkdownArchive': () => MarkdownExportResult
  'reflection:show-context-menu': (target: { reflectionId: string }) => void
  'window:minimize': () => void
  'window:toggle-maximize': () => void
  'app:request-quit': () => void
  'window:get-state': () => WindowState
  /** Returns the newest deep link that no page has fetched yet, or null. */
  'shell:getPendingDeepLink': () => string | null
  'spellcheck:replace': (word: string) => void
  'spellcheck:add-to-dictionary': (word: string) => void
}

export interface ShellMessages {
  /** The response to the notice "app:save-pending-edits", with the same request id. */
  'app:pending-edits-saved': (requestId: string, saved: boolean) => void
}

export interface ShellNotices {
  'deep-link': (url: string) => void
  'app:save-pending-edits': (requestId: string) => void
  'window:state': (state: WindowState) => void
  'menu:open-settings': () => void
  'spellcheck:context-menu': (menu: SpellcheckContextMenu) => void
  'reflection:context-menu:action': (choice: ReflectionContextMenuChoice) => void
}

export interface SpellcheckContextMenu {
  x: number
  y: number
  dictionarySuggestions: string[]
  misspelledWord: string | null
}

export interface ReflectionContextMenuChoice {
  action: 'pin' | 'unpin' | 'rename' | 'delete'
  reflectionId: string
  /** Only present if the action is "unpin". */
  pinnedId?: string
}
