/** The handshake that lets a page save what the user is still typing, before the journal goes away. */

import { randomUUID } from 'node:crypto'
import { CLOSING_TIMEOUT_MS } from '#shared/closing-timeout.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { onWindowMessage } from '../ipc/messages.ts'
import { notifyWindow } from '../ipc/notices.ts'

/** False when something could not be saved, or nobody answered in time. A window without a page of ours has nothing to save. */
export function savePendingEdits(window: ShellWindow | null): Promise<boolean> {
  if (!window || window.isDestroyed || !window.hasPage || window.isLoading) return Promise.resolve(true)

  return new Promise((resolve) => {
    const request = randomUUID()
    const settle = (saved: boolean) => {
      clearTimeout(timer)
      stopListening()
      window.off('closed', windowGone)
      resolve(saved)
    }
    const timer = setTimeout(() => settle(false), CLOSING_TIMEOUT_MS)
    const windowGone = () => settle(true)
    window.on('closed', windowGone)
    // A late answer to an earlier request carries another id.
    const stopListening = onWindowMessage('app:pending-edits-saved', (answered, saved) => {
      if (answered === request) settle(saved === true)
    })
    try {
      notifyWindow(window, 'app:save-pending-edits', request)
    } catch {
      settle(false)
    }
  })
}
