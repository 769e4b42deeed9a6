/** The main process. It owns the journal, its keys and everything that leaves this machine. */

import { setFlagsFromString } from 'node:v8'
import { errorPlace } from '#services/logging/error-message.ts'
import { logFilesIn } from '#services/logging/log-file.ts'
import { configureLogger, createLogger, getLoggerConfig } from '#services/logging/logger.ts'
import { startApplication } from './lifecycle/start.ts'
import { getLogsDir } from './paths.ts'

// Node.js takes all the memory that there is before it looks for what can be freed, and this program runs all day. The room
// for new objects alone would grow to 32 MB.
setFlagsFromString('--heap-growing-percent=50')
setFlagsFromString('--semi-space-growth-factor=1')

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
