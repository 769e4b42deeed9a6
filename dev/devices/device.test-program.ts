/**
 * The program that runs in the process of a simulated device. `device.ts` sends it the names of functions to call.
 * These functions use the same code as the real program.
 *
 * A sync cycle runs in this process, and not in a worker. So a test can stop it between any two of its requests, as if
 * the worker had been killed.
 */

import { AsyncLocalStorage } from 'node:async_hooks'
import { copyFileSync, existsSync, mkdirSync, readdirSync, rmSync, truncateSync } from 'node:fs'
import files from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import { readImageAttachment } from '#main/attachments/reader.ts'
import { saveUserCache } from '#main/caches/user-cache.ts'
import { setDEK } from '#main/crypto/unlocked-key.ts'
import { closeDatabase, getDatabase, initDatabase, markDatabaseReady } from '#main/db/connection.ts'
import { getAllActiveAttachmentFileRecords } from '#main/db-ops/image-attachments.ts'
import { getAttachmentsDir, getDbDir, getDbPath } from '#main/paths.ts'
import { startSyncRun } from '#main/sync/sync-run.ts'
import { countUnsyncedByTable } from '#main/sync/sync-store.ts'
import { handleWorkerDbRequest } from '#main/sync/worker-bridge.ts'
import type { LogLevel } from '#services/logging/config.ts'
import { configureLogger } from '#services/logging/logger.ts'
import type { SyncResult, SyncWorkerInit } from '#services/sync/worker-messages.ts'
import { runSyncCycle } from '#workers/sync/cycle.ts'
import { createJournalClient } from '#workers/sync/journal-client.ts'
import { openSession } from '#workers/sync/session.ts'
import { getEmptyJournalFile } from '../test-journal-file.ts'
import { testDek } from '../test-user.ts'
import { setUserAndForgetPage, userActions } from './user-actions.ts'

export interface DeviceSettings {
  userId: string
  accessToken: string
  backend: { url: string; publishableKey: string }
  clockOffsetMs: number
}

configureLogger({ consoleLevel: (process.env.LOG_LEVEL as LogLevel | undefined) ?? 'silent', fileLogging: false })

let settings: DeviceSettings
let clockOffsetMs = 0
const OriginalDate = Date
const getRealTime = Date.now
Date.now = () => getRealTime() + clockOffsetMs
globalThis.Date = new Proxy(OriginalDate, {
  construct: (target, args, self) => Reflect.construct(target, args.length > 0 ? args : [OriginalDate.now()], self),
})

// Give files the time of this device's simulated clock. If that clock is ahead, a new image with the real time would
// look so old that it would be deleted as unused.
const { rename: originalRename } = files
files.rename = async (from, to) => {
  await files.utimes(from, new Date(), new Date())
  await originalRename(from, to)
}
syncBuiltinESMExports()

/** The sync cycle to which the running code belongs. */
const currentCycle = new AsyncLocalStorage<{ requestsUntilKill: number; kill: () => void }>()

/** Sends a request of a sync cycle. If the cycle is killed before or during the request, the promise never settles. */
async function sendUnlessKilled<Answer>(sendRequest: () => Promise<Answer>): Promise<Answer> {
  const cycle = currentCycle.getStore()
  if (!cycle) return sendRequest()
  const isKilled = () => cycle.requestsUntilKill < 0
  cycle.requestsUntilKill--
  if (isKilled()) {
    cycle.kill()
    return neverSettle()
  }
  const response = await sendRequest()
  return isKilled() ? neverSettle() : response // another request may have killed the cycle by now
}

const neverSettle = () => new Promise<never>(() => {})

/**
 * Requests for more than `rows` rows fail if their URL contains `urlPart`. The `failure` is thrown if it is an error,
 * and otherwise returned as the body of an error response.
 */
let pageFailure = { rows: Number.POSITIVE_INFINITY, failure: {} as Error | object, urlPart: '' }
/**
 * If this isn't empty, a column with this name is added to all rows from the backend. This simulates a malicious
 * backend.
 */
let unknownColumn = ''
/** The URLs and bodies of all requests that this process has sent, including images. */
let sentText = ''
/** Each sync cycle copies `sentText` to this variable before it syncs the images. */
let sentBeforeImages = ''
let upgradedRows = 0
const bodyToText = (body: unknown) => (body instanceof Uint8Array ? Buffer.from(body).toString('latin1') : String(body))

const originalFetch = globalThis.fetch
globalThis.fetch = (...request) => {
  const url = String(request[0])
  const requestedRows = Number(/[?&]limit=(\d+)/.exec(url)?.[1] ?? 0)
  if (requestedRows > pageFailure.rows && url.includes(pageFailure.urlPart)) return failWith(pageFailure.failure)
  sentText += `${url} ${bodyToText(request[1]?.body)}`
  return sendUnlessKilled(async () => {
    const response = await originalFetch(...request)
    return unknownColumn && requestedRows > 0 ? addUnknownColumn(response) : response
  })
}

async function failWith(failure: Error | object): Promise<Response> {
  if (failure instanceof Error) throw failure
  return Response.json(failure, { status: 500 })
}

async function addUnknownColumn(response: Response): Promise<Response> {
  const rows = (await response.json()) as object[]
  return Response.json(rows.map((row) => ({ ...row, [unknownColumn]: 1 })))
}

function createSyncInit(mode: SyncWorkerInit['mode']): SyncWorkerInit {
  return {
    mode,
    userId: settings.userId,
    accessToken: settings.accessToken,
    encryptionKey: testDek().toString('hex'),
    attachmentsDir: getAttachmentsDir(),
    supabaseUrl: settings.backend.url,
    supabasePublishableKey: settings.backend.publishableKey,
  }
}

const device = {
  /** Opens the journal in the given home folder. If the folder has no journal, creates an empty one. */
  begin(newSettings: DeviceSettings, home: string) {
    closeDatabase()
    sentText = ''
    process.env.HOME = process.env.USERPROFILE = home
    settings = newSettings
    clockOffsetMs = newSettings.clockOffsetMs
    if (!existsSync(getDbPath())) {
      mkdirSync(getDbDir(), { recursive: true })
      copyFileSync(getEmptyJournalFile(), getDbPath())
    }
    saveUserCache({ user_id: newSettings.userId, email: 'test@orvale.invalid', wrapped_dek: 'unused', salt: 'unused' })
    setDEK(testDek())
    initDatabase()
    markDatabaseReady()
    setUserAndForgetPage(newSettings.userId)
  },

  setClock(offsetMs: number) {
    settings.clockOffsetMs = clockOffsetMs = offsetMs
  },

  hasSent: (words: string) => sentText.includes(words),
  hadSentBeforeImages: (words: string) => sentBeforeImages.includes(words),
  countRowsReadByUpgrade: () => upgradedRows,

  /**
   * Makes each request fail that asks for more than `rows` rows and has `urlPart` in its URL. Call this without
   * arguments to end the failures.
   */
  failLongPages(rows = Number.POSITIVE_INFINITY, failure: Error | object = {}, urlPart = '') {
    pageFailure = { rows, failure, urlPart }
  },

  setUnknownColumn(name = '') {
    unknownColumn = name
  },

  /**
   * Runs a sync cycle. Kills it after `maxRequests` requests to the database and the backend, and then returns null.
   */
  async sync(
    mode: SyncWorkerInit['mode'] = 'normal',
    maxRequests = Number.POSITIVE_INFINITY,
  ): Promise<SyncResult | null> {
    const init = createSyncInit(mode)
    const { journal, handleResponse: handleAnswer } = createJournalClient((request) => {
      const askDatabase = async () => {
        await nextTurn()
        return structuredClone(await handleWorkerDbRequest(structuredClone(request)))
      }
      void sendUnlessKilled(askDatabase).then(handleAnswer)
    })
    upgradedRows = 0
    return new Promise((resolve) => {
      const cycle = { requestsUntilKill: maxRequests, kill: () => resolve(null) }
      currentCycle.run(cycle, () =>
        runSyncCycle(
          openSession(init, journal, () => init.accessToken),
          (event) => {
            if (event.type === 'rows-done') sentBeforeImages = sentText
            else upgradedRows = event.processed
          },
        ).then(resolve),
      )
    })
  },

  /** Runs a sync cycle in a worker process, as the real program does. */
  async syncInWorker() {
    const { end } = startSyncRun(createSyncInit('normal'), () => {})
    return end
  },

  countUnsynced: () => Object.fromEntries(Object.entries(countUnsyncedByTable()).filter(([, count]) => count > 0)),

  /** Returns all rows that aren't deleted, without the columns that may differ between devices. */
  dump(table: SyncedTable): string[] {
    const rows = getDatabase()
      .prepare<[], Record<string, unknown>>(`select * from ${table} where deleted_at is null order by id`)
      .all()
      .map(({ sync_status, local_scope, summary_moment_count, is_stale, vector, ...row }) => {
        return { ...row, ...(vector instanceof Uint8Array && { vector: Buffer.from(vector).toString('hex') }) }
      })
    return rows.map((row) => JSON.stringify(row))
  },

  damageImageFiles() {
    for (const name of readdirSync(getAttachmentsDir())) truncateSync(join(getAttachmentsDir(), name), 100)
  },

  /** Returns "available" or "missing" for each image, or the error message if it can't be decrypted. */
  readAllImages: () =>
    Promise.all(
      getAllActiveAttachmentFileRecords().map(async ({ id }) => {
        const result = await readImageAttachment(id).catch((error: Error) => error.message)
        return typeof result === 'string' ? result : result.status
      }),
    ),

  removeImageFiles: () => rmSync(getAttachmentsDir(), { recursive: true }),

  /** Returns the ids of images whose files aren't on this device. */
  listMissingImages(): string[] {
    const fileNames = existsSync(getAttachmentsDir()) ? readdirSync(getAttachmentsDir()) : []
    return getAllActiveAttachmentFileRecords()
      .map(({ id }) => id)
      .filter((id) => !fileNames.includes(`${id}.ovat`))
  },

  /** Runs any SQL statement, for changes that the program itself can't make. */
  sql(statement: string, ...values: unknown[]): Record<string, unknown>[] {
    const prepared = getDatabase().prepare<unknown[], Record<string, unknown>>(statement)
    if (prepared.reader) return prepared.all(...values)
    prepared.run(...values)
    return []
  },
}

const actions = { ...userActions, ...device }
export type DeviceActions = typeof actions

process.on('message', async ({ id, action, args }: { id: number; action: keyof DeviceActions; args: unknown[] }) => {
  try {
    const act = actions[action] as (...args: unknown[]) => unknown
    process.send?.({ id, result: await act(...args) })
  } catch (error) {
    process.send?.({ id, error: error instanceof Error ? (error.stack ?? error.message) : String(error) })
  }
})
process.on('disconnect', () => process.exit())
process.send?.({ id: 0 })
