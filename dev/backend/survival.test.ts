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
import { OpenElsewhereError } from './database.ts'
import { LOCAL_PUBLISHABLE_KEY } from './publishable-key.ts'
import { startBackend } from './server.ts'

let dataDir: string

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'orvale-survival-'))
})
afterEach(() => rm(dataDir, { recursive: true, force: true }))

const startProgram = () =>
  spawn(process.execPath, ['--import', 'tsx', 'dev/backend/survival.test-program.ts', dataDir], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })

async function ask(url: string, path: string, body?: object, token?: string) {
  const headers: Record<string, string> = { apikey: LOCAL_PUBLISHABLE_KEY }
  if (token) headers.authorization = `Bearer ${token}`
  const request = body ? { method: 'POST', headers, body: JSON.stringify(body) } : { headers }
  const answer = await fetch(url + path, request)
  expect(answer.ok).toBe(true)
  const text = await answer.text()
  return text ? JSON.parse(text) : null
}

test('what was answered is still there after the backend was killed in the middle of its work', async () => {
  const program = startProgram()
  const [url] = (await once(createInterface(program.stdout), 'line')) as [string]
  const account = { email: 'writer@example.com', password: 'correct horse' }
  await ask(url, '/auth/v1/signup', account)
  const [mail] = await ask(url, '/dev/mails')
  await fetch(mail.link)
  const session = await ask(url, '/auth/v1/token?grant_type=password', account)

  let answered = 0
  const days = Array.from({ length: 200 }, (_, index) =>
    new Date(Date.UTC(2024, 0, 1 + index)).toISOString().slice(0, 10),
  )
  const writing = (async () => {
    for (const day of days) {
      await ask(url, '/rest/v1/entries', { id: crypto.randomUUID(), entry_date: day }, session.access_token)
      answered++
    }
  })().catch(() => {})
  while (answered < 20) await wait(1)
  program.kill('SIGKILL')
  await writing
  expect(answered).toBeLessThan(days.length)

  const backend = await startBackend({ port: 0, dataDir })
  const rows = await ask(
    backend.url,
    '/rest/v1/entries?select=entry_date&order=entry_date',
    undefined,
    session.access_token,
  )
  await backend.close()
  expect(rows.slice(0, answered)).toEqual(days.slice(0, answered).map((day) => ({ entry_date: day })))
})

test.runIf(process.platform === 'linux')('an answer waits for the disk, or a power cut would take it', async () => {
  const backend = await startBackend({ port: 0, dataDir })
  const onDisk = vi.spyOn(fs, 'fsyncSync')
  syncBuiltinESMExports()
  try {
    await backend.sql('create table written (word text)')
    const files = onDisk.mock.calls.map(([file]) => readlinkSync(`/proc/self/fd/${file}`))
    expect(files).toContainEqual(expect.stringContaining('/pg_wal/'))
  } finally {
    onDisk.mockRestore()
    syncBuiltinESMExports()
    await backend.close()
  }
})

test('two computers that share a home folder never write there together', async () => {
  const program = startProgram()
  await once(createInterface(program.stdout), 'line')
  await expect(startBackend({ port: 0, dataDir })).rejects.toThrow(OpenElsewhereError)
  program.kill('SIGKILL')
  await once(program, 'exit')
  await (await startBackend({ port: 0, dataDir })).close()
})

test('a backend that finds its data damaged gives the port back', async () => {
  const backend = await startBackend({ port: 0, dataDir })
  await backend.sql('drop table auth.signing_key')
  await backend.close()
  const port = Number(new URL(backend.url).port)
  for (const _start of [1, 2]) await expect(startBackend({ port, dataDir })).rejects.toThrow('signing_key')
})

test('a first start that was cut short does not stand in the way of the next', async () => {
  const program = startProgram()
  while (!(await readdir(dataDir)).includes('database.unfinished')) await wait(5)
  program.kill('SIGKILL')
  await once(program, 'exit')

  const backend = await startBackend({ port: 0, dataDir })
  await ask(backend.url, '/auth/v1/health')
  await backend.close()
})

test('a backup that was made without its empty folders opens', async () => {
  await (await startBackend({ port: 0, dataDir })).close()
  for (const { parentPath, name } of await readdir(dataDir, { recursive: true, withFileTypes: true })) {
    await rmdir(join(parentPath, name)).catch(() => {}) // it is no empty folder
  }
  await (await startBackend({ port: 0, dataDir })).close()
})
