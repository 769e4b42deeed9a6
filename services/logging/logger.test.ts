import { afterEach, expect, test, vi } from 'vitest'
import { loggerConfig } from './config.ts'
import { errorPlace } from './error-message.ts'
import { formatLogData } from './format.ts'
import { configureLogger, createLogger } from './logger.ts'

const file: string[] = []
const openLogFile = () => ({ write: (record: string) => file.push(record) })
configureLogger({ colors: false, fileLogLevel: 'debug', timestamps: 'none' }, openLogFile)

afterEach(() => {
  file.length = 0
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

const itself: Record<string, unknown> = { name: 'a' }
itself.again = itself
let nested: unknown[] = []
for (let level = 0; level < 50_000; level++) nested = [nested, nested, nested]
const revoked = Proxy.revocable({}, {})
revoked.revoke()

test.each([
  [[1, 2, 3, 4, 5], '[1, 2, 3, ... 2 more]'],
  ['x'.repeat(201), `"${'x'.repeat(200)}..."`],
  [{ a: { b: { c: { d: 1 }, when: new Date(0) } } }, '{a: {b: {c: <Object>, when: <Object>}}}'],
  [{ at: new Date(0), never: new Date(Number.NaN) }, '{at: Date(1970-01-01T00:00:00.000Z), never: Date(invalid)}'],
  [new Map<unknown, unknown>([['a', new Set([1n, null])]]), 'Map(1) {"a" => Set(2) {1n, null}}'],
  [{ key: new Uint8Array(32), more: Buffer.alloc(5) }, '{key: <Uint8Array 32 bytes>, more: <Buffer 5 bytes>}'],
  [itself, '{name: "a", again: [Circular]}'],
  [new TypeError('gone'), 'Error: gone'],
  [
    new Error('No backend', {
      cause: new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'EX' }) }),
    }),
    'Error: No backend: fetch failed: EX',
  ],
  [undefined, ''],
  [Object.create(null), '{}'],
  [{ good: 1, bad: revoked.proxy }, '{good: 1, bad: <Unreadable>}'],
])('renders %#', (data, text) => {
  expect(formatLogData(data, { inline: true })).toBe(text)
})

test('the place of an error is never read out of its message', () => {
  expect(errorPlace(new Error('Dear diary\n    at home'))).toMatch(/^at .*logger\.test\.ts:\d+:\d+/)
  expect(errorPlace('thrown words')).toBeUndefined()
})

test('survives values that throw, and lists that would never end', () => {
  const thrower = {
    get secret() {
      throw new Error('no')
    },
    ok: true,
  }
  expect(formatLogData(thrower)).toBe('{secret: <Unreadable>, ok: true}')
  expect(formatLogData(nested).length).toBeLessThan(1_000_000)
})

test('never repeats what the JSON parser quotes of its input', () => {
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

test('information stays on one line; a long warning takes several, and the file gets the same without colours', () => {
  const out = vi.spyOn(console, 'log').mockImplementation(() => {})
  const err = vi.spyOn(console, 'error').mockImplementation(() => {})
  const data = { first: 'x'.repeat(50), second: 'y'.repeat(50) }
  const log = createLogger('Journal').child('Pages')
  log.info('Opened', data)
  log.warn('Slow', data)
  const line = `{first: "${data.first}", second: "${data.second}"}`
  expect(out.mock.calls).toEqual([[`INF [Journal:Pages] Opened ${line}`]])
  expect(err.mock.calls[0]?.[0].split('\n').slice(1)).toEqual([
    '  {',
    `    first: "${data.first}",`,
    `    second: "${data.second}"`,
    '  }',
  ])
  expect(file[0]).toMatch(/^\d{4}-.*Z INFO \[Journal:Pages\] Opened {first: /)
})

test('a trace of journal text reaches the console only when asked for, and never the file', () => {
  const out = vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const log = createLogger('Search')
  log.sensitive('query', 'dear diary')
  expect(out).not.toHaveBeenCalled()
  vi.stubEnv('ORVALE_AI_TRACE', '1')
  log.sensitive('query', 'dear diary')
  expect(out).toHaveBeenCalledWith('INF [Search] Sensitive trace: query "dear diary"')
  vi.stubEnv('ORVALE_DEVELOPMENT', '0')
  log.sensitive('query', 'dear diary')
  log.dev('details')
  expect(out).toHaveBeenCalledTimes(1)
  expect(file).toEqual([])
})

test('a file that cannot be written does not stop the console', () => {
  const out = vi.spyOn(console, 'log').mockImplementation(() => {})
  configureLogger({ colors: false }, () => ({
    write: () => {
      throw new Error('disk full')
    },
  }))
  createLogger('Journal').info('Opened')
  expect(out).toHaveBeenCalledOnce()
  expect(loggerConfig.getFileLogLevel()).toBe('debug')
})
