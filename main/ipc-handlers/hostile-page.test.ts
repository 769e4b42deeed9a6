/** What a script that has taken over the page can get out of the main process: any channel, with any arguments. */
import { beforeEach, expect, test, vi } from 'vitest'
import { publishBridge } from '#bridge/index.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { configureLogger } from '#services/logging/logger.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { clearDEK } from '../crypto/held-key.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { answerRequest } from '../ipc/requests.ts'
import { setupIpcHandlers } from './all.ts'

const requests = new Set<string>()
const messages = new Set<string>()
const callAll = (api: unknown) => {
  if (typeof api === 'function') api()
  else if (typeof api === 'object') Object.values(api ?? {}).forEach(callAll)
}
publishBridge(
  { request: async (channel) => requests.add(channel), send: (channel) => messages.add(channel), on: () => () => {} },
  (_name, api) => callAll(api),
  { platform: 'linux', isDev: true, localSupabasePublishableKey: null },
)
// These do what they say, to whoever asks.
for (const channel of ['app:request-quit', 'app-state:clear-all-data', 'crypto:lock']) requests.delete(channel)

setupIpcHandlers()
useTestJournal()
beforeEach(() => {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('No network')))
})

const SECRET = 'the fox under the stairs'

function writeJournal(): string[] {
  const text = { type: 'text', text: SECRET, styles: {} }
  const content = JSON.stringify([{ id: 'a', type: 'paragraph', props: {}, content: [text], children: [] }])
  const entry_id = addRow('entries', { entry_date: '2026-03-01', content })
  const moment_id = addRow('moments', { entry_id, name: SECRET, summary: SECRET, date: '2026-03-01' })
  const thread_id = addRow('threads', { name: SECRET, summary: SECRET })
  addRow('relations', { entry_id, moment_id, thread_id })
  return [entry_id, moment_id, thread_id]
}

/** Answers what every channel said to every value, and to an entry's id with every value. */
async function attack(ids: string[]): Promise<string[]> {
  const deep = JSON.parse(`${'['.repeat(2000)}${']'.repeat(2000)}`)
  const odd = JSON.parse('{"__proto__": {"isPolluted": true}, "constructor": {"prototype": {"isPolluted": true}}}')
  const plain = [undefined, null, true, -1, 1e308, '', "'; drop table entries; --", '../../etc/passwd', '2026-03-01']
  const built = [
    [],
    ids,
    deep,
    {},
    odd,
    { toString: 1, length: 1e9 },
    { limit: 1e9 },
    new Uint8Array(9),
    'x'.repeat(1e5),
  ]
  const values = [...plain, ...built, ...ids]
  const window = { send: () => {}, on: () => {}, setState: async () => {}, state: {} } as unknown as ShellWindow

  for (const channel of messages) for (const value of values) receiveMessage(channel, [value, value])
  const said: string[] = []
  for (const channel of requests) {
    for (const args of values.flatMap((value) => [
      [value, '2026-12-31'],
      [ids[0], value, value],
    ])) {
      const answer = await answerRequest(channel, args, window).catch((error) => String(error))
      said.push(`${channel} ${JSON.stringify(answer)}`)
    }
  }
  return said
}

test.each([
  ['an open journal answers, and nothing of it reaches the log', false],
  ['a locked journal tells nothing of its content', true],
])('%s', async (_case, isLocked) => {
  const ids = writeJournal()
  if (isLocked) clearDEK()
  const log: string[] = []
  const levels = { consoleLevel: 'silent', fileLogLevel: 'debug', fileLogging: true } as const
  configureLogger(levels, () => ({ write: (record) => log.push(record) }))

  const telling = (await attack(ids)).filter((answer) => answer.includes(SECRET))
  expect(telling.length > 0).toBe(!isLocked)
  expect(log.filter((record) => record.includes(SECRET))).toEqual([])
  expect(({} as { isPolluted?: boolean }).isPolluted).toBeUndefined()
})
