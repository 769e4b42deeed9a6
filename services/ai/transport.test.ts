import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../logging/logger.ts'
import { analysisRequestPolicy } from './analysis-policy.ts'
import { getAiErrorDiagnostics } from './diagnostics.ts'
import { postToTinfoilProxy } from './transport.ts'

// Waiting takes minutes here, so the service answers without a network, and the clock is turned by hand.

const refusals: ResponseInit[] = []
const askedAt: number[] = []

vi.mock('./attested-client.ts', () => ({
  getSecureClient: async () => ({
    fetch: async () => {
      askedAt.push(Date.now())
      return new Response('{}', refusals.shift())
    },
  }),
}))

beforeEach(() => {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  vi.useFakeTimers({ now: 0 })
  vi.spyOn(Math, 'random').mockReturnValue(0)
  refusals.length = askedAt.length = 0
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const post = (options: object = {}) =>
  postToTinfoilProxy({
    path: 'v1/chat/completions',
    model: 'gemma4-31b',
    body: '{"messages":[]}',
    accessToken: 'any',
    proxyUrl: 'http://127.0.0.1',
    ...options,
  })
const limited = (retryAfter?: string): ResponseInit => ({
  status: 429,
  headers: retryAfter ? { 'Retry-After': retryAfter } : {},
})

test.each([
  ['as long as it is asked to', [limited('45')], {}, [0, 45], 200],
  [
    'longer each time, and gives up at the fifth refusal',
    Array(9).fill(limited()),
    {},
    [0, 1, 3, 7, 15],
    'AiRateLimitError',
  ],
  ['not beyond its own time', [limited(), limited()], { timeout: 2500 }, [0, 1], 'AiRateLimitError'],
  ['not for another failure', [{ status: 503 }], {}, [0], 'TinfoilProxyPlaintextError'],
])('a conversation waits %s', async (_case, answers, options, seconds, outcome) => {
  refusals.push(...answers)
  const result = post(options).then(
    ({ status }) => status,
    (error) => error.name,
  )
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await result).toBe(outcome)
  expect(askedAt.map((at) => at / 1000)).toEqual(seconds)
})

test('background work leaves the waiting to its policy', async () => {
  refusals.push(limited())
  const error = await analysisRequestPolicy.run(undefined, (signal) => post({ signal })).catch((thrown) => thrown)
  expect(getAiErrorDiagnostics(error)).toMatchObject({ phase: 'request', retryCount: 0, status: 429, cancelled: false })
})
