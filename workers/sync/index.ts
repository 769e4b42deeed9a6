/**
 * One process a sync cycle. It alone speaks to the backend about the journal, and does all encryption, so that the main
 * process is free for whoever is writing. It gets the journal's key, answers once and ends.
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
import { createJournalClient } from './journal.ts'
import { openSession } from './session.ts'

configureLogger({
  consoleLevel: (process.env.LOG_LEVEL as LogLevel | undefined) ?? 'info',
  colors: process.env.LOG_COLORS === 'true',
  fileLogging: false,
})
const log = createLogger('SyncWorker')

const port = openWorkerPort<FromSyncWorker, ToSyncWorker>()
if (!port) throw new Error('The sync worker needs the main process that starts it')

const { journal, takeAnswer } = createJournalClient(port.postMessage)
let accessToken = ''

port.onMessage((message) => {
  if (message.type === 'start') void run(message.payload)
  else if (message.type === 'token') accessToken = message.accessToken
  else takeAnswer(message)
})

async function run(init: SyncWorkerInit): Promise<void> {
  accessToken = init.accessToken
  const result = await synchronise(init)
  port?.postMessage({ type: 'result', payload: result })
  port?.exit(SYNC_WORKER_EXIT_CODE[result.outcome])
}

async function synchronise(init: SyncWorkerInit): Promise<SyncResult> {
  try {
    const session = openSession(init, journal, () => accessToken)
    return await runSyncCycle(session, (news) => port?.postMessage(news))
  } catch (error) {
    const { message } = getSyncIssue(error)
    log.error('Worker initialization failed', { error: message })
    return failedSyncResult(message || 'Initialization failed')
  }
}
