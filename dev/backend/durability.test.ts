/*
 * Starts real backends on a temporary data folder and checks what survives when they are killed,
 * damaged or copied incompletely. Tests that need a sudden death run the backend in a child
 * process, read its address from the first line it prints, and end it with SIGKILL so that it
 * cannot clean up. The same folder is then opened inside the test process. `dataDir` is shared by
 * the helpers and replaced before each test.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs, { readlinkSync } from 'node:fs'
import { mkdtemp, readdir, rm, rmdir } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OpenOnOtherComputerError } from './database.ts'
import { LOCAL_PUBLISHABLE_KEY } from './publishable-key.ts'
import { startBackend } from './server.ts'

let dataDir: string

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'orvale-survival-'))
})
afterEach(() => rm(dataDir, { recursive: true, force: true }))

/**
 * The program's path is relative, so the tests must run from the folder that contains `dev`.
 * Standard output is piped because the address arrives there, while errors go straight to the
 * test's own output.
 */
const startBackendProcess = () =>
  spawn(process.execPath, ['--import', 'tsx', 'dev/backend/durability.test-program.ts', dataDir], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })

/**
 * Sends a POST if there is a body and a GET otherwise. An answer with an error status makes
 * `expect` throw, and an empty answer becomes null.
 */
async function sendRequest(url: string, path: string, body?: object, token?: string) {
  const headers: Record<string, string> = { apikey: LOCAL_PUBLISHABLE_KEY }
  if (token) headers.authorization = `Bearer ${token}`
  const request = body ? { method: 'POST', headers, body: JSON.stringify(body) } : { headers }
  const response = await fetch(url + path, request)
  expect(response.ok).toBe(true)
  const text = await response.text()
  return text ? JSON.parse(text) : null
}

test('all confirmed writes are kept if the backend is killed while it is writing', async () => {
  const backendProcess = startBackendProcess()
  const [url] = (await once(createInterface(backendProcess.stdout), 'line')) as [string]
  const account = { email: 'writer@example.com', password: 'correct horse' }
  await sendRequest(url, '/auth/v1/signup', account)
  const [mail] = await sendRequest(url, '/dev/mails')
  await fetch(mail.link)
  const session = await sendRequest(url, '/auth/v1/token?grant_type=password', account)

  let confirmedCount = 0
  // Index 0 gives 2024-01-01, and index 31 becomes January 32, which `Date.UTC` turns into
  // 2024-02-01. Dates in this form sort as text in the order they were written.
  const days = Array.from({ length: 200 }, (_, index) =>
    new Date(Date.UTC(2024, 0, 1 + index)).toISOString().slice(0, 10),
  )
  // Runs alongside the code below. Each write waits for the one before, and the count rises only
  // after an answer, so the confirmed days are always the first ones of the list. The kill makes a
  // request fail, which ends the loop quietly.
  const writing = (async () => {
    for (const day of days) {
      await sendRequest(url, '/rest/v1/entries', { id: crypto.randomUUID(), entry_date: day }, session.access_token)
      confirmedCount++
    }
  })().catch(() => {})
  while (confirmedCount < 20) await wait(1)
  backendProcess.kill('SIGKILL')
  await writing
  // If all 200 writes had been confirmed, the kill would have come too late to interrupt anything.
  expect(confirmedCount).toBeLessThan(days.length)

  const backend = await startBackend({ port: 0, dataDir })
  const rows = await sendRequest(
    backend.url,
    '/rest/v1/entries?select=entry_date&order=entry_date',
    undefined,
    session.access_token,
  )
  await backend.close()
  // A write may reach the disk without its answer reaching the test. With 23 confirmed writes, a
  // 24th row is therefore allowed, but the first 23 must match.
  expect(rows.slice(0, confirmedCount)).toEqual(days.slice(0, confirmedCount).map((day) => ({ entry_date: day })))
})

test.runIf(process.platform === 'linux')(
  'a write is only confirmed when it is on the disk, so that it survives a power cut',
  async () => {
    const backend = await startBackend({ port: 0, dataDir })
    const fsyncSpy = vi.spyOn(fs, 'fsyncSync')
    // Named imports of `fsyncSync` in other modules see the spy only after this call.
    syncBuiltinESMExports()
    try {
      await backend.sql('create table written (word text)')
      // Linux lists the open files of a process here, so each descriptor can be turned back into a
      // path while it is still open.
      const syncedFiles = fsyncSpy.mock.calls.map(([file]) => readlinkSync(`/proc/self/fd/${file}`))
      expect(syncedFiles).toContainEqual(expect.stringContaining('/pg_wal/'))
    } finally {
      fsyncSpy.mockRestore()
      syncBuiltinESMExports()
      await backend.close()
    }
  },
)

test('refuses to start if another computer has the same data open', async () => {
  const backendProcess = startBackendProcess()
  await once(createInterface(backendProcess.stdout), 'line')
  await expect(startBackend({ port: 0, dataDir })).rejects.toThrow(OpenOnOtherComputerError)
  backendProcess.kill('SIGKILL')
  // The killed process must be gone before the folder is opened again, which then has to succeed.
  await once(backendProcess, 'exit')
  await (await startBackend({ port: 0, dataDir })).close()
})

test('releases the port if its data is damaged', async () => {
  const backend = await startBackend({ port: 0, dataDir })
  await backend.sql('drop table auth.signing_key')
  await backend.close()
  const port = Number(new URL(backend.url).port)
  // If the first failed start kept the port, the second would fail because of the port and not
  // mention the table.
  for (const _start of [1, 2]) await expect(startBackend({ port, dataDir })).rejects.toThrow('signing_key')
})

test('starts normally if the first start was interrupted', async () => {
  const backendProcess = startBackendProcess()
  // This entry shows that the first start is under way but not complete.
  while (!(await readdir(dataDir)).includes('database.unfinished')) await wait(5)
  backendProcess.kill('SIGKILL')
  await once(backendProcess, 'exit')

  const backend = await startBackend({ port: 0, dataDir })
  await sendRequest(backend.url, '/auth/v1/health')
  await backend.close()
})

test('opens a backup in which the empty folders are missing', async () => {
  await (await startBackend({ port: 0, dataDir })).close()
  for (const { parentPath, name } of await readdir(dataDir, { recursive: true, withFileTypes: true })) {
    await rmdir(join(parentPath, name)).catch(() => {}) // fails for files and for folders that aren't empty
  }
  await (await startBackend({ port: 0, dataDir })).close()
})
