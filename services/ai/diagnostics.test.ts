import { expect, test } from 'vitest'
import { z } from 'zod'
import {
  attachAiRequestDiagnostics,
  buildPlaintextProxyError,
  ensureAiProviderResponseOk,
  getAiErrorDiagnostics,
  getAiErrorPayloadDiagnostics,
  getAiResponseDiagnostics,
} from './diagnostics.ts'
import { AiProviderResponseError, AiRateLimitError, isAiBatchBlockingError } from './errors.ts'

const answered = (status: number, headers: Record<string, string> = {}, body = '') =>
  new Response(body, { status, headers })
const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toUTCString()

test.each([
  ['2.5', 2.5],
  ['soon', undefined],
  ['1e3', undefined],
  [inSeconds(-60), 0],
  [`${inSeconds(60)}${' '.repeat(40)}x`, undefined],
])('"Retry-After: %s" says %s', (value, seconds) => {
  expect(getAiResponseDiagnostics(answered(429, { 'Retry-After': value })).retryAfterSeconds).toBe(seconds)
})

test('a date to come says how long to wait', () => {
  const { retryAfterSeconds } = getAiResponseDiagnostics(answered(429, { 'Retry-After': inSeconds(30) }))
  expect(retryAfterSeconds).toBeGreaterThanOrEqual(29)
  expect(retryAfterSeconds).toBeLessThanOrEqual(30)
})

test('only short labels are taken from an answer', () => {
  const headers = {
    'X-Request-Id': 'a sentence',
    'X-Orvale-Upstream-Request-Id': 'up-1',
    'X-Orvale-AI-Error-Source': 'x',
  }
  expect(getAiResponseDiagnostics(answered(500, headers))).toEqual({
    status: 500,
    errorSource: 'unattributed',
    upstreamRequestId: 'up-1',
    hasResponseNonce: false,
  })
})

test.each([
  [{ error: 'Rate limit reached for tokens. Wait.' }, { rateLimitDimension: 'tokens' }],
  [
    { error: { message: 'Rate limit reached for requests.', code: 'slow_down', type: 'rate' } },
    { rateLimitDimension: 'requests', providerErrorCode: 'slow_down', providerErrorType: 'rate' },
  ],
  [{ errorCode: 'has a blank' }, {}],
  [null, {}],
])('the payload %o', (payload, expected) => {
  expect(getAiErrorPayloadDiagnostics(JSON.stringify(payload))).toEqual(expected)
})

test('a bad answer becomes the error that callers know it by', async () => {
  const check = (response: Response) =>
    ensureAiProviderResponseOk({ provider: 'tinfoil', response, requestId: 'r1' }).catch((error) => error)
  expect(await check(answered(200))).toBeUndefined()

  const refused = await check(answered(500, {}, '{"errorCode":"no good"}'))
  expect(refused).toBeInstanceOf(AiProviderResponseError)
  expect(refused.message).toBe('tinfoil AI request failed: status=500 requestId=r1 errorCode=no good')

  const limited = await check(answered(429, { 'Retry-After': '2.5' }))
  expect(limited).toMatchObject({ name: 'AiRateLimitError', retryAfterMs: 2500, cause: { status: 429 } })
  expect((await check(answered(429))).retryAfterMs).toBeUndefined()

  const body = '{"error":"Token expired","errorCode":"auth"}'
  const plain = await buildPlaintextProxyError(answered(401, { 'X-Request-Id': 'x1' }, body))
  expect(plain.message).toBe('Confidential AI proxy plaintext error: status=401 requestId=x1 errorCode=auth')
  expect(plain.responseError).toBe('Token expired')
})

test('what is known of an error is gathered along its causes, even when they lead in a circle', () => {
  const invalid = z.object({ a: z.number(), b: z.number() }).safeParse({}).error
  const error = new Error('failed', { cause: invalid })
  attachAiRequestDiagnostics(error, { requestId: 'r1', model: undefined })
  expect(getAiErrorDiagnostics(error)).toMatchObject({
    errorType: 'Error',
    causeType: 'ZodError',
    requestId: 'r1',
    validationIssueCount: 2,
    validationCodes: ['invalid_type'],
  })

  const circle: { cause?: unknown } = new Error('round')
  circle.cause = { name: 'Inner', cause: circle }
  expect(getAiErrorDiagnostics(circle)).toEqual({ errorType: 'Error', causeType: 'Inner' })
  expect(isAiBatchBlockingError(circle)).toBe(false)
  expect(isAiBatchBlockingError({ cause: { cause: new AiRateLimitError() } })).toBe(true)
})
