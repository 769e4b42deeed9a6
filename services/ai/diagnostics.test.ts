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

const createResponse = (status: number, headers: Record<string, string> = {}, body = '') =>
  new Response(body, { status, headers })
const httpDateIn = (seconds: number) => new Date(Date.now() + seconds * 1000).toUTCString()

test.each([
  ['2.5', 2.5],
  ['soon', undefined],
  ['1e3', undefined],
  [httpDateIn(-60), 0],
  [`${httpDateIn(60)}${' '.repeat(40)}x`, undefined],
])('reads "Retry-After: %s" as %s seconds', (value, seconds) => {
  expect(getAiResponseDiagnostics(createResponse(429, { 'Retry-After': value })).retryAfterSeconds).toBe(seconds)
})

test('reads a future date in "Retry-After" as the seconds until then', () => {
  const { retryAfterSeconds } = getAiResponseDiagnostics(createResponse(429, { 'Retry-After': httpDateIn(30) }))
  expect(retryAfterSeconds).toBeGreaterThanOrEqual(29)
  expect(retryAfterSeconds).toBeLessThanOrEqual(30)
})

test('ignores response headers that are not short labels', () => {
  const headers = {
    'X-Request-Id': 'a sentence',
    'X-Orvale-Upstream-Request-Id': 'up-1',
    'X-Orvale-AI-Error-Source': 'x',
  }
  expect(getAiResponseDiagnostics(createResponse(500, headers))).toEqual({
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
])('reads the error details of %o', (payload, expected) => {
  expect(getAiErrorPayloadDiagnostics(JSON.stringify(payload))).toEqual(expected)
})

test('throws an error of the right class for each error response', async () => {
  const check = (response: Response) =>
    ensureAiProviderResponseOk({ provider: 'tinfoil', response, requestId: 'r1' }).catch((error) => error)
  expect(await check(createResponse(200))).toBeUndefined()

  const providerError = await check(createResponse(500, {}, '{"errorCode":"no good"}'))
  expect(providerError).toBeInstanceOf(AiProviderResponseError)
  expect(providerError.message).toBe('tinfoil AI request failed: status=500 requestId=r1 errorCode=no good')

  const rateLimitError = await check(createResponse(429, { 'Retry-After': '2.5' }))
  expect(rateLimitError).toMatchObject({ name: 'AiRateLimitError', retryAfterMs: 2500, cause: { status: 429 } })
  expect((await check(createResponse(429))).retryAfterMs).toBeUndefined()

  const body = '{"error":"Token expired","errorCode":"auth"}'
  const proxyError = await buildPlaintextProxyError(createResponse(401, { 'X-Request-Id': 'x1' }, body))
  expect(proxyError.message).toBe('Confidential AI proxy plaintext error: status=401 requestId=x1 errorCode=auth')
  expect(proxyError.responseError).toBe('Token expired')
})

test('collects the diagnostics of an error and its causes, even if they are circular', () => {
  const validationError = z.object({ a: z.number(), b: z.number() }).safeParse({}).error
  const error = new Error('failed', { cause: validationError })
  attachAiRequestDiagnostics(error, { requestId: 'r1', model: undefined })
  expect(getAiErrorDiagnostics(error)).toMatchObject({
    errorType: 'Error',
    causeType: 'ZodError',
    requestId: 'r1',
    validationIssueCount: 2,
    validationCodes: ['invalid_type'],
  })

  const circular: { cause?: unknown } = new Error('round')
  circular.cause = { name: 'Inner', cause: circular }
  expect(getAiErrorDiagnostics(circular)).toEqual({ errorType: 'Error', causeType: 'Inner' })
  expect(isAiBatchBlockingError(circular)).toBe(false)
  expect(isAiBatchBlockingError({ cause: { cause: new AiRateLimitError() } })).toBe(true)
})
