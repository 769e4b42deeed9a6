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

const isEligible = {
  model: 'decision-small',
  input: 'Rain again.',
  questions: [{ name: 'eligible', type: 'predicate' }],
}

test('an answer is sealed and names its request; a bad token is refused in plain text', async () => {
  const answer = await post('decisions', isEligible)
  expect(answer.headers.get('x-request-id')).toBe('request-1')
  expect(answer.headers.has('ehbp-response-nonce')).toBe(true)
  expect(await answer.json()).toMatchObject({ answers: [{ name: 'eligible', probability: 0.95 }] })

  const refused = await post('decisions', isEligible, { token: 'old' })
  expect(refused.status).toBe(401)
  expect(refused.headers.get('x-orvale-ai-error-source')).toBe('proxy')
  expect(refused.headers.has('ehbp-response-nonce')).toBe(false)
  expect(await refused.json()).toMatchObject({ errorCode: 'token_expired' })
})

test('a client with the key of an earlier start learns that there is a new one', async () => {
  const other = await startAiProxy({ port: 0 })
  const stranger = await Transport.create(other.url)
  await other.close()
  Object.assign(stranger, { serverHost: new URL(service.url).host })
  const request = stranger.post(service.url, '{}', { headers: { authorization: 'Bearer good' } })
  await expect(request).rejects.toThrow(KeyConfigMismatchError)
})

test('a page that gave its own name this address gets nothing', async () => {
  const { hostname, port } = new URL(service.url)
  const { request } = await import('node:http')
  const status = await new Promise((resolve) => {
    const headers = { host: `journal-thief.example:${port}` }
    request({ hostname, port, path: '/.well-known/hpke-keys', headers }, (answer) => resolve(answer.statusCode)).end()
  })
  expect(status).toBe(403)
})

test('an unknown kind of request is refused aloud, without a word of it', async () => {
  const answer = await post('decisions', { model: 'm', input: 'My secret.', questions: [{ name: 'is_rich' }] })
  expect(answer.status).toBe(400)
  expect(await answer.text()).toContain('the decision \\"is_rich\\"')
  expect(printed.join()).toContain('is_rich')
  expect(printed.join()).not.toContain('secret')
})

test('a request that the rules stumble over fails aloud, without a word of it', async () => {
  const answer = await post('decisions', { model: 'm', input: 'My secret.', questions: [{ name: 'T1' }] })
  expect(answer.status).toBe(500)
  expect(printed.at(-1)).toMatch(/SyntaxError[\s\S]*answerLinking/)
  expect(printed.at(-1)).not.toContain('secret')
})

test('a disturbance lasts for so many answers, or for every request that holds its text', async () => {
  service.disturb({ kind: 'eligibility', times: 1, status: 429, headers: { 'retry-after': '7' } })
  service.disturb({ holding: 'snow', status: 500 })
  const limited = await post('decisions', isEligible)
  expect([limited.status, limited.headers.get('retry-after')]).toEqual([429, '7'])
  expect((await post('decisions', isEligible)).status).toBe(200)
  const snow = { ...isEligible, input: 'More snow.' }
  expect([(await post('decisions', snow)).status, (await post('decisions', snow)).status]).toEqual([500, 500])
  expect(() => service.disturb({ kindd: 'reply' } as never)).toThrow('no disturbance kindd')
})

test('a silent service keeps the connection until the client leaves, and notes that it did', async () => {
  service.disturb({ kind: 'eligibility', silentAfter: 0 })
  const leaving = new AbortController()
  const request = post('decisions', isEligible, { signal: leaving.signal })
  await expect
    .poll(() => service.log)
    .toMatchObject([{ kind: 'eligibility', model: 'decision-small', isGivenUp: false }])
  leaving.abort()
  await expect(request).rejects.toThrow()
  await expect.poll(() => service.log[0]?.isGivenUp).toBe(true)
})
