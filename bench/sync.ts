import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import { startBackend } from '#dev/backend/server.ts'
import { openTenYearJournal } from '#dev/journal/ten-year-journal.ts'
import { signUp } from '#dev/test-account.ts'
import { getEmptyJournalFile, openJournalCopy } from '#dev/test-journal-file.ts'
import { testDek } from '#dev/test-user.ts'
import { getDatabase } from '#main/db/connection.ts'
import { startDatabaseMaintenance } from '#main/db-ops/database-maintenance.ts'
import { getAttachmentsDir } from '#main/paths.ts'
import { setupWorkerBridge } from '#main/sync/worker-bridge.ts'
import type { FromSyncWorker, SyncResult, SyncWorkerInit, ToSyncWorker } from '#services/sync/worker-messages.ts'
import { startWorker } from '#shell/workers.ts'
import { type Measurement, measureAsync } from './measurement.ts'
import { readProcessorTime } from './processes.ts'

const MINUTES = 60_000
/** Milliseconds by which the backend delays each response. */
const DELAY_MS = 50

type Account = Pick<SyncWorkerInit, 'userId' | 'accessToken' | 'supabaseUrl' | 'supabasePublishableKey'>

/** Measures sync cycles with a local backend. Needs a build of the sync worker (`npm run build`) and Linux. */
export async function measureSync(): Promise<Measurement[]> {
  const stopMaintenance = startDatabaseMaintenance()
  const backend = fork(import.meta.filename, ['as backend'])
  try {
    const [account] = (await once(backend, 'message')) as [Account]
    return [...(await measureFirstPush(account)), ...(await measureSecondDevice(account))]
  } finally {
    stopMaintenance()
    backend.kill()
  }
}

async function measureFirstPush(account: Account): Promise<Measurement[]> {
  const close = openTenYearJournal()
  try {
    getDatabase().exec('delete from entry_attachments') // this also deletes their links to moments and threads
    for (const table of SYNCED_TABLES) getDatabase().exec(`update ${table} set sync_status = 'dirty'`)
    const firstPush = await measureAsync(() => runCycle(account, 'normal'))
    await runCycle(account, 'normal') // pulls the rows that the first cycle has pushed
    const idle = await runCycle(account, 'normal')
    return [
      { what: 'first push without images, backend 50 ms away', ms: firstPush.ms, budget: 5 * MINUTES },
      { what: '  blocks the main process for', ms: firstPush.blockedMs, budget: 50 },
      { what: 'processor time of a cycle without changes', ms: idle.processorMs, budget: 500 },
    ]
  } finally {
    close()
  }
}

/** Measures how long a new device needs to get the whole journal. Its first cycle always has the mode "upgrade". */
async function measureSecondDevice(account: Account): Promise<Measurement[]> {
  const close = openJournalCopy(getEmptyJournalFile())
  try {
    const firstSync = await measureAsync(() => runCycle(account, 'upgrade'))
    return [
      { what: 'first sync of a second device', ms: firstSync.ms, budget: 5 * MINUTES },
      { what: '  blocks the main process for', ms: firstSync.blockedMs, budget: 50 },
    ]
  } finally {
    close()
  }
}

/** Runs a sync cycle in a worker process. Returns the processor time that it has used. */
async function runCycle(account: Account, mode: SyncWorkerInit['mode']): Promise<{ processorMs: number }> {
  const worker = startWorker<ToSyncWorker, FromSyncWorker>('dist/node/workers/sync/index', { name: 'sync-worker' })
  setupWorkerBridge(worker)
  let result: SyncResult | undefined
  let processorMs = 0
  worker.onMessage((message) => {
    if (message.type !== 'result') return
    result = message.payload
    processorMs = readProcessorTime(worker.pid)
  })
  const exited = new Promise((resolve) => worker.onExit(resolve))
  const encryptionKey = testDek().toString('hex')
  const payload = { ...account, mode, encryptionKey, attachmentsDir: getAttachmentsDir() }
  worker.postMessage({ type: 'start', payload })
  const exitCode = await exited
  if (!result?.success) throw new Error(`The cycle ended with ${exitCode}: ${JSON.stringify(result)}`)
  return { processorMs }
}

/** Runs the local backend in this process, and creates an account on it. Sends the account to the main process. */
async function runBackend(sendToMain: ChildProcess['send']) {
  const backend = await startBackend({ port: 0, print: () => {} })
  backend.switches.tokenSeconds = 24 * 3600
  const { userId, accessToken } = await signUp(backend)
  backend.switches.delayMs = DELAY_MS
  const { url: supabaseUrl, publishableKey: supabasePublishableKey } = backend
  const account: Account = { userId, accessToken, supabaseUrl, supabasePublishableKey }
  sendToMain(account)
}

if (process.argv[2] === 'as backend') await runBackend(process.send?.bind(process) as ChildProcess['send'])
