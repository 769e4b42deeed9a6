/** Sets up the log and the handling of unexpected errors, and starts the program. */

import { findErrorLocation } from '#services/logging/error-message.ts'
import { createLogFileOpener } from '#services/logging/log-file.ts'
import { configureLogger, createLogger, getLoggerConfig } from '#services/logging/logger.ts'
import { setupAppLifecycle } from './lifecycle/start.ts'
import { getLogsDir } from './paths.ts'

// The user may close the terminal while the program still saves the last changes. Printing then fails, which must not
// end the program.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

configureLogger(getLoggerConfig(), createLogFileOpener(getLogsDir()))

// Log unexpected errors instead of ending the program, because a page may still have changes to save.
const logUncaughtError = (error: unknown) =>
  createLogger('AppLifecycle').error('Unexpected fault', { error, place: findErrorLocation(error) })
process.on('uncaughtException', logUncaughtError)
process.on('unhandledRejection', logUncaughtError)

// By default, Node.js starts a debugger when it receives this signal, and every user of this machine could connect to
// it. So ignore the signal.
process.on('SIGUSR1', () => {})

await setupAppLifecycle()
