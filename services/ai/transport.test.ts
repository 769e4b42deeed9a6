/*
 * Runs the retry logic against a mocked client. Tests queue error responses, and the mocked fetch
 * takes one per attempt and records the time. The recorded times therefore show both the number of
 * attempts and the waits between them. The two arrays are shared, so they are emptied before each
 * test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { configureLogger } from '../logging/logger.ts'
import { analysisRequestPolicy } from './analysis-policy.ts'
import { getAiErrorDiagnostics } from './diagnostics.ts'
import { postToTinfoilProxy } from './transport.ts'

// These tests wait for minutes, so they use a fake clock and a fake AI service.

const errorResponses: ResponseInit[] = []
const requestTimes: number[] = []

vi.mock('./attested-client.ts', () => ({
  getSecureClient: async () => ({
    fetch: async () => {
      requestTimes.push(Date.now())
      // Once the queue is empty, `shift` returns undefined and the response has status 200.
      return new Response('{}', errorResponses.shift())
    },
  }),
}))

beforeEach(() => {
  configureLogger({ consoleLevel: 'silent', fileLogging: false })
  vi.useFakeTimers({ now: 0 })
  // Removes the random part of the delay, so that the expected times are exact.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  errorResponses.length = requestTimes.length = 0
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
const rateLimit = (retryAfter?: string): ResponseInit => ({
  status: 429,
  headers: retryAfter ? { 'Retry-After': retryAfter } : {},
})

// Without "Retry-After" the waits are 1, 2, 4 and 8 seconds, so attempts start at 0, 1, 3, 7 and
// 15. With a timeout of 2500 ms, the second wait would end at 3 seconds, so it never starts.
test.each([
  ['waits as long as "Retry-After" says', [rateLimit('45')], {}, [0, 45], 200],
  [
    'waits longer each time, and gives up after the fifth attempt',
    Array(9).fill(rateLimit()),
    {},
    [0, 1, 3, 7, 15],
    'AiRateLimitError',
  ],
  [
    'gives up when its own timeout would end first',
    [rateLimit(), rateLimit()],
    { timeout: 2500 },
    [0, 1],
    'AiRateLimitError',
  ],
  ['gives up at once after another error', [{ status: 503 }], {}, [0], 'TinfoilProxyPlaintextError'],
])('a rate-limited request of a conversation %s', async (_case, responses, options, expectedSeconds, outcome) => {
  errorResponses.push(...responses)
  // Handle the rejection before the clock advances, or it would count as unhandled.
  const result = post(options).then(
    ({ status }) => status,
    (error) => error.name,
  )
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await result).toBe(outcome)
  expect(requestTimes.map((time) => time / 1000)).toEqual(expectedSeconds)
})

test('a rate-limited request of background work is not repeated here', async () => {
  errorResponses.push(rateLimit())
  const error = await analysisRequestPolicy.run(undefined, (signal) => post({ signal })).catch((thrown) => thrown)
  expect(getAiErrorDiagnostics(error)).toMatchObject({ phase: 'request', retryCount: 0, status: 429, cancelled: false })
})
