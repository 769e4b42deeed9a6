import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import { startBackend } from '#dev/backend/server.ts'
import { openTenYearJournal } from '#dev/journal/ten-years.ts'
import { emptyJournal, openCopy } from '#dev/made-up-journal.ts'
import { signUp } from '#dev/test-account.ts'
import { testDek } from '#dev/test-user.ts'
import { getDatabase } from '#main/db/connection.ts'
import { startDatabaseMaintenance } from '#main/db-ops/database-maintenance.ts'
import { getAttachmentsDir } from '#main/paths.ts'
import { setupWorkerBridge } from '#main/sync/worker-bridge.ts'
import type { FromSyncWorker, SyncResult, SyncWorkerInit, ToSyncWorker } from '#services/sync/worker-messages.ts'
import { startWorker } from '#shell/workers.ts'
import { type Figure, watched } from './figures.ts'

const MINUTES = 60_000
/** How far away the backend is. */
const DELAY_MS = 50

type Account = Pick<SyncWorkerInit, 'userId' | 'accessToken' | 'supabaseUrl' | 'supabasePublishableKey'>

/** Needs the built worker program, as the application starts it: `npm run build`. */
export async function figures(): Promise<Figure[]> {
  const stopTidying = startDatabaseMaintenance()
  const backend = fork(import.meta.filename, ['as backend'])
  try {
    const [account] = (await once(backend, 'message')) as [Account]
    return [...(await pushEverything(account)), ...(await fillSecondDevice(account))]
  } finally {
    stopTidying()
    backend.kill()
  }
}

async function pushEverything(account: Account): Promise<Figure[]> {
  const close = openTenYearJournal()
  try {
    getDatabase().exec('delete from entry_attachments') // with all links to them
    for (const table of SYNCED_TABLES) getDatabase().exec(`update ${table} set sync_status = 'dirty'`)
    const first = await watched(() => runCycle(account, 'normal'))
    await runCycle(account, 'normal') // reads its own rows again
    const idle = await runCycle(account, 'normal')
    return [
      { what: 'first push without images, backend 50 ms away', ms: first.ms, budget: 5 * MINUTES },
      { what: 'the main process held by it', ms: first.held, budget: 50 },
      { what: 'processor time of a cycle with nothing to do', ms: idle.processorMs, budget: 500 },
    ]
  } finally {
    close()
  }
}

/** It knows of no earlier update, so its first cycle is one. */
async function fillSecondDevice(account: Account): Promise<Figure[]> {
  const close = openCopy(emptyJournal())
  try {
    const filled = await watched(() => runCycle(account, 'upgrade'))
    return [
      { what: 'a second device, from nothing to the journal', ms: filled.ms, budget: 5 * MINUTES },
      { what: 'the main process held by it', ms: filled.held, budget: 50 },
    ]
  } finally {
    close()
  }
}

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
  const ended = new Promise((resolve) => worker.onExit(resolve))
  const encryptionKey = testDek().toString('hex')
  worker.postMessage({
    type: 'start',
    payload: { ...account, mode, encryptionKey, attachmentsDir: getAttachmentsDir() },
  })
  const code = await ended
  if (!result?.success) throw new Error(`The cycle ended with ${code}: ${JSON.stringify(result)}`)
  return { processorMs }
}

/** Of a process that is still there, in steps of 10 ms. */
function readProcessorTime(pid: number | undefined): number {
  const [, afterName = ''] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')
  const [user, system] = afterName.split(' ').slice(11, 13).map(Number)
  return (Number(user) + Number(system)) * 10
}

async function serve(main: ChildProcess['send']) {
  const backend = await startBackend({ port: 0, print: () => {} })
  backend.switches.tokenSeconds = 24 * 3600
  const { userId, accessToken } = await signUp(backend)
  backend.switches.delayMs = DELAY_MS
  const account: Account = {
    userId,
    accessToken,
    supabaseUrl: backend.url,
    supabasePublishableKey: backend.publishableKey,
  }
  main(account)
}

if (process.argv[2] === 'as backend') await serve(process.send?.bind(process) as ChildProcess['send'])
