/**
 * The sync worker: a process that runs one sync cycle, sends the result and exits. Requests to the backend and
 * encryption happen in this process, so that the main process stays responsive while the user is writing.
 */

import { getSyncIssue } from '#services/backend/errors.ts'
import type { LogLevel } from '#services/logging/config.ts'
import { configureLogger, createLogger } from '#services/logging/logger.ts'
import {
  type FromSyncWorker,
  failedSyncResult,
  SYNC_WORKER_EXIT_CODE,
  type SyncResult,
  type SyncWorkerInit,
  type ToSyncWorker,
} from '#services/sync/worker-messages.ts'
import { openWorkerPort } from '#services/worker-port.ts'
import { runSyncCycle } from './cycle.ts'
import { createJournalClient } from './journal-client.ts'
import { openSession } from './session.ts'

configureLogger({
  consoleLevel: (process.env.LOG_LEVEL as LogLevel | undefined) ?? 'info',
  colors: process.env.LOG_COLORS === 'true',
  fileLogging: false,
})
const log = createLogger('SyncWorker')

const port = openWorkerPort<FromSyncWorker, ToSyncWorker>()
if (!port) throw new Error('The sync worker needs the main process that starts it')

const { journal, handleResponse } = createJournalClient(port.postMessage)
let accessToken = ''

port.onMessage((message) => {
  if (message.type === 'start') void runAndExit(message.payload)
  else if (message.type === 'token') accessToken = message.accessToken
  else handleResponse(message)
})

async function runAndExit(init: SyncWorkerInit): Promise<void> {
  accessToken = init.accessToken
  const result = await openSessionAndSync(init)
  port?.postMessage({ type: 'result', payload: result })
  port?.exit(SYNC_WORKER_EXIT_CODE[result.outcome])
}

async function openSessionAndSync(init: SyncWorkerInit): Promise<SyncResult> {
  try {
    const session = openSession(init, journal, () => accessToken)
    return await runSyncCycle(session, (report) => port?.postMessage(report))
  } catch (error) {
    const { message } = getSyncIssue(error)
    log.error('Worker initialization failed', { error: message })
    return failedSyncResult(message || 'Initialization failed')
  }
}
