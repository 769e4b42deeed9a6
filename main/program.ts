/** What the main process begins with: its log, and what becomes of faults and signals. Then the program starts. */

import { errorPlace } from '#services/logging/error-message.ts'
import { logFilesIn } from '#services/logging/log-file.ts'
import { configureLogger, createLogger, getLoggerConfig } from '#services/logging/logger.ts'
import { startApplication } from './lifecycle/start.ts'
import { getLogsDir } from './paths.ts'

// The terminal may be closed while the last words are being saved; what is printed then is lost, and nothing else.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

configureLogger(getLoggerConfig(), logFilesIn(getLogsDir()))

// A fault in one corner must not end the program over a page that still has something to save.
const reportFault = (error: unknown) =>
  createLogger('AppLifecycle').error('Unexpected fault', { error, place: errorPlace(error) })
process.on('uncaughtException', reportFault)
process.on('unhandledRejection', reportFault)

// Left to itself, Node.js would answer this signal with a debugger that every user of this machine can connect to.
process.on('SIGUSR1', () => {})

await startApplication()
