import { afterEach, expect, test, vi } from 'vitest'
import { loggerConfig } from './config.ts'
import { findErrorLocation } from './error-message.ts'
import { formatLogData } from './format.ts'
import { configureLogger, createLogger } from './logger.ts'

const fileMessages: string[] = []
const openLogFile = () => ({ write: (message: string) => fileMessages.push(message) })
configureLogger({ colors: false, fileLogLevel: 'debug', timestamps: 'none' }, openLogFile)

afterEach(() => {
  fileMessages.length = 0
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

const circular: Record<string, unknown> = { name: 'a' }
circular.again = circular
let nestedLists: unknown[] = []
for (let level = 0; level < 50_000; level++) nestedLists = [nestedLists, nestedLists, nestedLists]
const revokedProxy = Proxy.revocable({}, {})
revokedProxy.revoke()

test.each([
  [[1, 2, 3, 4, 5], '[1, 2, 3, ... 2 more]'],
  ['x'.repeat(201), `"${'x'.repeat(200)}..."`],
  [{ a: { b: { c: { d: 1 }, when: new Date(0) } } }, '{a: {b: {c: <Object>, when: <Object>}}}'],
  [{ at: new Date(0), never: new Date(Number.NaN) }, '{at: Date(1970-01-01T00:00:00.000Z), never: Date(invalid)}'],
  [new Map<unknown, unknown>([['a', new Set([1n, null])]]), 'Map(1) {"a" => Set(2) {1n, null}}'],
  [{ key: new Uint8Array(32), more: Buffer.alloc(5) }, '{key: <Uint8Array 32 bytes>, more: <Buffer 5 bytes>}'],
  [circular, '{name: "a", again: [Circular]}'],
  [new TypeError('gone'), 'Error: gone'],
  [
    new Error('No backend', {
      cause: new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'EX' }) }),
    }),
    'Error: No backend: fetch failed: EX',
  ],
  [undefined, ''],
  [Object.create(null), '{}'],
  [{ good: 1, bad: revokedProxy.proxy }, '{good: 1, bad: <Unreadable>}'],
])('formats the data of a message: case %#', (data, text) => {
  expect(formatLogData(data, { inline: true })).toBe(text)
})

test('finds the place of an error in its stack trace, and not in its message', () => {
  expect(findErrorLocation(new Error('Dear diary\n    at home'))).toMatch(/^at .*logger\.test\.ts:\d+:\d+/)
  expect(findErrorLocation('thrown words')).toBeUndefined()
})

test('formats values that throw, and lists whose text would be endless', () => {
  const objectWithThrowingGetter = {
    get secret() {
      throw new Error('no')
    },
    ok: true,
  }
  expect(formatLogData(objectWithThrowingGetter)).toBe('{secret: <Unreadable>, ok: true}')
  expect(formatLogData(nestedLists).length).toBeLessThan(1_000_000)
})

test('never shows the text that the JSON parser quotes in its errors', () => {
  for (const input of ['my secret', '{"wrapped_dek":"c2VjcmV0" secret}', 'secret']) {
    const error = (() => {
      try {
        return JSON.parse(input)
      } catch (caught) {
        return caught
      }
    })()
    expect(formatLogData({ error, text: String(error), message: error.message })).not.toMatch(/secret|c2Vj/)
  }
})

test('prints information on one line and a long warning on several, and writes both to the file without colours', () => {
  const consoleLog = vi.spyOn(console, 'log').mockImplementation(() => {})
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  const data = { first: 'x'.repeat(50), second: 'y'.repeat(50) }
  const log = createLogger('Journal').child('Pages')
  log.info('Opened', data)
  log.warn('Slow', data)
  const line = `{first: "${data.first}", second: "${data.second}"}`
  expect(consoleLog.mock.calls).toEqual([[`INF [Journal:Pages] Opened ${line}`]])
  expect(consoleError.mock.calls[0]?.[0].split('\n').slice(1)).toEqual([
    '  {',
    `    first: "${data.first}",`,
    `    second: "${data.second}"`,
    '  }',
  ])
  expect(fileMessages[0]).toMatch(/^\d{4}-.*Z INFO \[Journal:Pages\] Opened {first: /)
})

test('prints text from the journal only when the developer asks for it, and never writes it to the file', () => {
  const consoleLog = vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const log = createLogger('Search')
  log.sensitive('query', 'dear diary')
  expect(consoleLog).not.toHaveBeenCalled()
  vi.stubEnv('ORVALE_AI_TRACE', '1')
  log.sensitive('query', 'dear diary')
  expect(consoleLog).toHaveBeenCalledWith('INF [Search] Sensitive trace: query "dear diary"')
  vi.stubEnv('ORVALE_DEVELOPMENT', '0')
  log.sensitive('query', 'dear diary')
  log.dev('details')
  expect(consoleLog).toHaveBeenCalledTimes(1)
  expect(fileMessages).toEqual([])
})

test('prints messages on the console even if the file cannot be written', () => {
  const consoleLog = vi.spyOn(console, 'log').mockImplementation(() => {})
  configureLogger({ colors: false }, () => ({
    write: () => {
      throw new Error('disk full')
    },
  }))
  createLogger('Journal').info('Opened')
  expect(consoleLog).toHaveBeenCalledOnce()
  expect(loggerConfig.getFileLogLevel()).toBe('debug')
})
