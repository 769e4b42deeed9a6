import { KeyConfigMismatchError, Transport } from 'ehbp'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { type AiProxy, startAiProxy } from './server.ts'

let service: AiProxy
let transport: Transport
const printed: string[] = []

beforeAll(async () => {
  service = await startAiProxy({
    port: 0,
    keepsLog: true,
    readToken: (token) => (token === 'good' ? {} : 'expired'),
    print: (text) => printed.push(text),
  })
  transport = await Transport.create(service.url)
})
afterAll(() => service.close())
afterEach(() => service.reset())

const post = (path: string, body: unknown, { token = 'good', signal }: { token?: string; signal?: AbortSignal } = {}) =>
  transport.post(`${service.url}/v1/${path}`, JSON.stringify(body), {
    headers: { authorization: `Bearer ${token}`, 'x-request-id': 'request-1' },
    signal,
  })

const eligibilityRequest = {
  model: 'decision-small',
  input: 'Rain again.',
  questions: [{ name: 'eligible', type: 'predicate' }],
}

test('encrypts an answer and returns the request id, but refuses an expired token without encryption', async () => {
  const answer = await post('decisions', eligibilityRequest)
  expect(answer.headers.get('x-request-id')).toBe('request-1')
  expect(answer.headers.has('ehbp-response-nonce')).toBe(true)
  expect(await answer.json()).toMatchObject({ answers: [{ name: 'eligible', probability: 0.95 }] })

  const refused = await post('decisions', eligibilityRequest, { token: 'old' })
  expect(refused.status).toBe(401)
  expect(refused.headers.get('x-orvale-ai-error-source')).toBe('proxy')
  expect(refused.headers.has('ehbp-response-nonce')).toBe(false)
  expect(await refused.json()).toMatchObject({ errorCode: 'token_expired' })
})

test('tells a client with an old key that there is a new one', async () => {
  const earlierService = await startAiProxy({ port: 0 })
  const clientWithOldKey = await Transport.create(earlierService.url)
  await earlierService.close()
  Object.assign(clientWithOldKey, { serverHost: new URL(service.url).host })
  const request = clientWithOldKey.post(service.url, '{}', { headers: { authorization: 'Bearer good' } })
  await expect(request).rejects.toThrow(KeyConfigMismatchError)
})

test('refuses a web page whose own domain leads to this machine', async () => {
  const { hostname, port } = new URL(service.url)
  const { request } = await import('node:http')
  const status = await new Promise((resolve) => {
    const headers = { host: `journal-thief.example:${port}` }
    request({ hostname, port, path: '/.well-known/hpke-keys', headers }, (answer) => resolve(answer.statusCode)).end()
  })
  expect(status).toBe(403)
})

test('reports an unknown request without quoting its text', async () => {
  const answer = await post('decisions', { model: 'm', input: 'My secret.', questions: [{ name: 'is_rich' }] })
  expect(answer.status).toBe(400)
  expect(await answer.text()).toContain('the decision \\"is_rich\\"')
  expect(printed.join()).toContain('is_rich')
  expect(printed.join()).not.toContain('secret')
})

test('reports an error in the rules without quoting the text of the request', async () => {
  const answer = await post('decisions', { model: 'm', input: 'My secret.', questions: [{ name: 'T1' }] })
  expect(answer.status).toBe(500)
  expect(printed.at(-1)).toMatch(/SyntaxError[\s\S]*answerLinking/)
  expect(printed.at(-1)).not.toContain('secret')
})

test('disturbs a given number of requests, or every request that contains a text', async () => {
  service.disturb({ kind: 'eligibility', times: 1, status: 429, headers: { 'retry-after': '7' } })
  service.disturb({ holding: 'snow', status: 500 })
  const limited = await post('decisions', eligibilityRequest)
  expect([limited.status, limited.headers.get('retry-after')]).toEqual([429, '7'])
  expect((await post('decisions', eligibilityRequest)).status).toBe(200)
  const snowRequest = { ...eligibilityRequest, input: 'More snow.' }
  expect([(await post('decisions', snowRequest)).status, (await post('decisions', snowRequest)).status]).toEqual([
    500, 500,
  ])
  expect(() => service.disturb({ kindd: 'reply' } as never)).toThrow('no disturbance kindd')
})

test('keeps the connection open without answering, and logs that the client has closed it', async () => {
  service.disturb({ kind: 'eligibility', silentAfter: 0 })
  const abortController = new AbortController()
  const request = post('decisions', eligibilityRequest, { signal: abortController.signal })
  await expect
    .poll(() => service.log)
    .toMatchObject([{ kind: 'eligibility', model: 'decision-small', isGivenUp: false }])
  abortController.abort()
  await expect(request).rejects.toThrow()
  await expect.poll(() => service.log[0]?.isGivenUp).toBe(true)
})
