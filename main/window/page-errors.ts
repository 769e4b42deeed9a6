import { isDev } from '#config/environment.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ShellWindow } from '#shell/shell.ts'

const log = createLogger('Page')

/**
 * At most this many errors are logged per minute. Otherwise, a page that fails again and again would fill the log and
 * keep the main process busy.
 */
const MAX_ERRORS_PER_MINUTE = 20

/**
 * Logs the class and the place of each error. The text of an error may quote the journal, so it is only printed in the
 * terminal, and only in development.
 */
export function logPageErrors(window: ShellWindow): void {
  let minuteStartMs = 0
  let errorCount = 0
  window.on('page-error', ({ kind, place, text }) => {
    if (Date.now() - minuteStartMs > 60_000) {
      minuteStartMs = Date.now()
      errorCount = 0
    }
    if (++errorCount > MAX_ERRORS_PER_MINUTE) return
    log.error('Error in the page', { kind, place })
    if (isDev) console.error(text)
  })
}
