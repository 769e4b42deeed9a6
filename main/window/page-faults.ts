/** What goes wrong in the page, for whoever looks for it later. */

import { isDev } from '#config/environment.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ShellWindow } from '#shell/shell.ts'

const log = createLogger('Page')

/** A page that fails in a loop must neither push everything else out of the log nor keep this process busy with it. */
const MOST_A_MINUTE = 20

/** The log keeps what kind of error it was, and where. Its text may quote the journal, so only a developer's terminal shows it. */
export function logFaults(window: ShellWindow): void {
  let since = 0
  let count = 0
  window.on('page-error', ({ kind, place, text }) => {
    if (Date.now() - since > 60_000) {
      since = Date.now()
      count = 0
    }
    if (++count > MOST_A_MINUTE) return
    log.error('Error in the page', { kind, place })
    if (isDev) console.error(text)
  })
}
