import { randomUUID } from 'node:crypto'
import { SAVE_TIMEOUT_MS } from '#shared/save-timeout.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { onWindowMessage } from '../ipc/messages.ts'
import { notifyWindow } from '../ipc/notices.ts'

/**
 * Asks the page to save what the user is typing. Call this before closing or locking the journal. Returns false if
 * something couldn't be saved, or if the page doesn't respond in time. Returns true if the window has no page of ours,
 * because there is nothing to save then.
 */
export function savePendingEdits(window: ShellWindow | null): Promise<boolean> {
  if (!window || window.isDestroyed || !window.hasPage || window.isLoading) return Promise.resolve(true)

  return new Promise((resolve) => {
    const requestId = randomUUID()
    const settle = (saved: boolean) => {
      clearTimeout(timer)
      stopListening()
      window.off('closed', onWindowClosed)
      resolve(saved)
    }
    const timer = setTimeout(() => settle(false), SAVE_TIMEOUT_MS)
    const onWindowClosed = () => settle(true)
    window.on('closed', onWindowClosed)
    // Ignore late responses to earlier requests, which have other ids.
    const stopListening = onWindowMessage('app:pending-edits-saved', (answeredId, saved) => {
      if (answeredId === requestId) settle(saved === true)
    })
    try {
      notifyWindow(window, 'app:save-pending-edits', requestId)
    } catch {
      settle(false)
    }
  })
}
