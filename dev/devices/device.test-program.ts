/**
 * One device: a process with a home of its own, in which the journal lies. It does what `device.ts` sends it, with the
 * program's own operations. A sync cycle runs in this process, where it can be cut off between any two of its requests as
 * if it had been killed there.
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
import { getAllActiveAttachmentFileRecords } from '#main/db-ops/galleries.ts'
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
import { emptyJournal } from '../made-up-journal.ts'
import { testDek } from '../test-user.ts'
import { person, sitDown } from './person.ts'

export interface DeviceSettings {
  userId: string
  accessToken: string
  backend: { url: string; publishableKey: string }
  clockOffsetMs: number
}

configureLogger({ consoleLevel: (process.env.LOG_LEVEL as LogLevel | undefined) ?? 'silent', fileLogging: false })

let settings: DeviceSettings
let clockOffsetMs = 0
const RealDate = Date
const realNow = Date.now
Date.now = () => realNow() + clockOffsetMs
globalThis.Date = new Proxy(RealDate, {
  construct: (target, args, self) => Reflect.construct(target, args.length > 0 ? args : [RealDate.now()], self),
})

/** Files go by the same clock: to one that is ahead, a photo just added would look old enough to be cleared away. */
const { rename } = files
files.rename = async (from, to) => {
  await files.utimes(from, new Date(), new Date())
  await rename(from, to)
}
syncBuiltinESMExports()

/** What a killed cycle still asks for gets no answer. */
const cycles = new AsyncLocalStorage<{ stepsLeft: number; end: () => void }>()

async function step<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const cycle = cycles.getStore()
  if (!cycle) return work()
  if (--cycle.stepsLeft < 0) {
    cycle.end()
    return new Promise(() => {})
  }
  const answer = await work()
  return cycle.stepsLeft < 0 ? new Promise(() => {}) : answer
}

/** Pages with more rows than this don't arrive: the request fails, or the backend answers that it did. */
let longestPage = { rows: Number.POSITIVE_INFINITY, failure: {} as Error | object, address: '' }
/** A column that the backend adds to each row, though nobody asked for it. */
let madeUpColumn = ''
/** All that has left this process, photos too. */
let sent = ''
/** What of it had left when the last cycle said that only photos still travel. */
let sentWithWords = ''
/** How many rows the last update had to look at. */
let rowsUpdated = 0
const toText = (body: unknown) => (body instanceof Uint8Array ? Buffer.from(body).toString('latin1') : String(body))

const realFetch = globalThis.fetch
globalThis.fetch = (...request) => {
  const rows = Number(/[?&]limit=(\d+)/.exec(String(request[0]))?.[1] ?? 0)
  if (rows > longestPage.rows && String(request[0]).includes(longestPage.address)) return refuse(longestPage.failure)
  sent += `${request[0]} ${toText(request[1]?.body)}`
  return step(async () => {
    const answer = await realFetch(...request)
    return madeUpColumn && rows > 0 ? addMadeUpColumn(answer) : answer
  })
}

async function refuse(failure: Error | object): Promise<Response> {
  if (failure instanceof Error) throw failure
  return Response.json(failure, { status: 500 })
}

async function addMadeUpColumn(answer: Response): Promise<Response> {
  const rows = (await answer.json()) as object[]
  return Response.json(rows.map((row) => ({ ...row, [madeUpColumn]: 1 })))
}

function readInit(mode: SyncWorkerInit['mode']): SyncWorkerInit {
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
  /** Opens the journal in this process's home, which a new one starts empty. */
  begin(given: DeviceSettings, home: string) {
    closeDatabase()
    sent = ''
    process.env.HOME = process.env.USERPROFILE = home
    settings = given
    clockOffsetMs = given.clockOffsetMs
    if (!existsSync(getDbPath())) {
      mkdirSync(getDbDir(), { recursive: true })
      copyFileSync(emptyJournal(), getDbPath())
    }
    saveUserCache({ user_id: given.userId, email: 'test@orvale.invalid', wrapped_dek: 'unused', salt: 'unused' })
    setDEK(testDek())
    initDatabase()
    markDatabaseReady()
    sitDown(given.userId)
  },

  setClock(offsetMs: number) {
    settings.clockOffsetMs = clockOffsetMs = offsetMs
  },

  hasSent: (words: string) => sent.includes(words),
  hasSentWithWords: (words: string) => sentWithWords.includes(words),
  countUpdated: () => rowsUpdated,

  /** Of all pages, or of those whose address has these letters. */
  setLongestPage(rows = Number.POSITIVE_INFINITY, failure: Error | object = {}, address = '') {
    longestPage = { rows, failure, address }
  },

  makeUpColumn(name = '') {
    madeUpColumn = name
  },

  /** Answers null when the cycle was killed, after so many requests to the journal and the backend. */
  async sync(mode: SyncWorkerInit['mode'] = 'normal', steps = Number.POSITIVE_INFINITY): Promise<SyncResult | null> {
    const init = readInit(mode)
    const { journal, handleAnswer } = createJournalClient((request) => {
      const answer = async () => {
        await nextTurn()
        return structuredClone(await handleWorkerDbRequest(structuredClone(request)))
      }
      void step(answer).then(handleAnswer)
    })
    rowsUpdated = 0
    return new Promise((resolve) => {
      const cycle = { stepsLeft: steps, end: () => resolve(null) }
      cycles.run(cycle, () =>
        runSyncCycle(
          openSession(init, journal, () => init.accessToken),
          (news) => {
            if (news.type === 'rows-done') sentWithWords = sent
            else rowsUpdated = news.processed
          },
        ).then(resolve),
      )
    })
  },

  /** In a process of its own, as the program does it. */
  async syncInWorker() {
    const { end } = startSyncRun(readInit('normal'), () => {})
    return end
  },

  countUnsynced: () => Object.fromEntries(Object.entries(countUnsyncedByTable()).filter(([, count]) => count > 0)),

  /** The living rows, with what all devices have in common. */
  dump(table: SyncedTable): string[] {
    const rows = getDatabase()
      .prepare<[], Record<string, unknown>>(`select * from ${table} where deleted_at is null order by id`)
      .all()
      .map(({ sync_status, local_scope, summary_moment_count, is_stale, vector, ...row }) => {
        return { ...row, ...(vector instanceof Uint8Array && { vector: Buffer.from(vector).toString('hex') }) }
      })
    return rows.map((row) => JSON.stringify(row))
  },

  damagePhotoFiles() {
    for (const name of readdirSync(getAttachmentsDir())) truncateSync(join(getAttachmentsDir(), name), 100)
  },

  /** Of each photo whether it can be shown, or why not. */
  lookAtPhotos: () =>
    Promise.all(
      getAllActiveAttachmentFileRecords().map(async ({ id }) => {
        const photo = await readImageAttachment(id).catch((error: Error) => error.message)
        return typeof photo === 'string' ? photo : photo.status
      }),
    ),

  removePhotoFiles: () => rmSync(getAttachmentsDir(), { recursive: true }),

  missingPhotos(): string[] {
    const there = existsSync(getAttachmentsDir()) ? readdirSync(getAttachmentsDir()) : []
    return getAllActiveAttachmentFileRecords()
      .map(({ id }) => id)
      .filter((id) => !there.includes(`${id}.ovat`))
  },

  /** Any statement, for what no operation of the program does. */
  sql(statement: string, ...values: unknown[]): Record<string, unknown>[] {
    const prepared = getDatabase().prepare<unknown[], Record<string, unknown>>(statement)
    if (prepared.reader) return prepared.all(...values)
    prepared.run(...values)
    return []
  },
}

const actions = { ...person, ...device }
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
