import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import {
  assertRemoteCryptoV2,
  BackendUnreachableError,
  createBackendClient,
  createTimeoutFetch,
  isTooMuchAtOnce,
  requestFailure,
  withLimitedBody,
} from './client.ts'

const closers: (() => void)[] = []
afterEach(() => {
  for (const close of closers.splice(0)) close()
})

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  closers.push(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const connect = (url: string, timeoutMs?: number) =>
  createBackendClient({ url, publishableKey: 'key', accessToken: 'token', timeoutMs })

test.each([
  ['2', true],
  ['1', false],
  ['"2"', false],
  ['null', false],
])('a backend whose format is %s is written to: %s', async (format, accepted) => {
  const url = await serve((_request, response) => {
    response.setHeader('Content-Type', 'application/json').end(format)
  })
  const check = assertRemoteCryptoV2(connect(url))
  if (accepted) await check
  else await expect(check).rejects.toThrow('Orvale update is not available on this server yet')
})

test('a token that ran out is named, and not taken for an old backend', async () => {
  const url = await serve((_request, response) => {
    response.writeHead(401, { 'Content-Type': 'application/json' }).end('{"message":"JWT expired"}')
  })
  await expect(assertRemoteCryptoV2(connect(url))).rejects.toThrow('JWT expired')
})

test.each([
  ['in trouble', 503, {}],
  ['behind the page of a firewall', 403, { 'content-type': 'text/html; charset=utf-8' }],
])('a backend %s is not taken for an old one, and none of its own words are told', async (_case, code, headers) => {
  const url = await serve((_request, response) => void response.writeHead(code, headers).end('<h1>Sorry</h1>'))
  await expect(assertRemoteCryptoV2(connect(url))).rejects.toThrow(BackendUnreachableError)
  const { error, status } = await connect(url).from('user_keys').select('user_id').retry(false)
  expect(error && requestFailure({ error, status })).toBeInstanceOf(BackendUnreachableError)
})

test('every request says whose it is and which envelopes it writes', async () => {
  const seen: unknown[] = []
  const url = await serve((request, response) => {
    const { authorization, apikey, 'x-orvale-sync-format': format } = request.headers
    seen.push({ authorization, apikey, format })
    response.setHeader('Content-Type', 'application/json').end('[]')
  })
  await connect(url).from('user_keys').select('user_id')
  expect(seen).toEqual([{ authorization: 'Bearer token', apikey: 'key', format: '2' }])
})

test('an answer without an end ends all the same', async () => {
  const url = await serve((_request, response) => {
    response.write('x'.repeat(100))
  })
  const answer = withLimitedBody(await fetch(url), 99)
  await expect(answer.text()).rejects.toSatisfy(isTooMuchAtOnce)
})

test('a request without an answer ends, and says why', async () => {
  const url = await serve(() => {})
  await expect(createTimeoutFetch(50)(url)).rejects.toThrow('Supabase request timed out after 50ms')
  const silentHalfway = await serve((_request, response) => void response.writeHead(200).write('{"half":'))
  const answer = await createTimeoutFetch(200)(silentHalfway)
  await expect(answer.text()).rejects.toThrow('Supabase request timed out after 200ms')
  const signal = AbortSignal.abort(new Error('The caller has had enough'))
  await expect(createTimeoutFetch(5000)(url, { signal })).rejects.toThrow('The caller has had enough')
})

test.each<[string, RequestListener, boolean]>([
  ['does not answer in time', () => {}, true],
  ['begins in time, over a slow line', (_request, response) => void response.writeHead(200).write('[{"id":'), true],
  [
    'gives up',
    (_request, response) => {
      const body = { code: '57014', message: 'canceling statement due to statement timeout' }
      response.writeHead(500, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
    },
    true,
  ],
  ['can not be reached', (request) => void request.socket.destroy(), false],
])('where the backend %s, fewer rows may pass', async (_case, answer, expected) => {
  const { error } = await connect(await serve(answer), 200)
    .from('entries')
    .select('id')
    .retry(false)
  expect([error !== null, isTooMuchAtOnce(error)]).toEqual([true, expected])
})
