import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import {
  assertRemoteCryptoV2,
  BackendUnreachableError,
  createBackendClient,
  createTimeoutFetch,
  limitBodySize,
  shouldRetryWithFewerRows,
  toRequestError,
} from './client.ts'

const closeServers: (() => void)[] = []
afterEach(() => {
  for (const close of closeServers.splice(0)) close()
})

/** Starts a server that handles every request with the given function. Returns its URL. */
async function startServer(respond: RequestListener): Promise<string> {
  const server = createServer(respond)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  closeServers.push(() => {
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
])('a backend with format %s may be written to: %s', async (format, isSupported) => {
  const url = await startServer((_request, response) => {
    response.setHeader('Content-Type', 'application/json').end(format)
  })
  const check = assertRemoteCryptoV2(connect(url))
  if (isSupported) await check
  else await expect(check).rejects.toThrow('Orvale update is not available on this server yet')
})

test('reports an expired token as such, and not as an outdated backend', async () => {
  const url = await startServer((_request, response) => {
    response.writeHead(401, { 'Content-Type': 'application/json' }).end('{"message":"JWT expired"}')
  })
  await expect(assertRemoteCryptoV2(connect(url))).rejects.toThrow('JWT expired')
})

test.each([
  ['a server error', 503, {}],
  ['the web page of a firewall', 403, { 'content-type': 'text/html; charset=utf-8' }],
])('reports %s as a failed connection, without the text of the response', async (_case, code, headers) => {
  const url = await startServer((_request, response) => void response.writeHead(code, headers).end('<h1>Sorry</h1>'))
  await expect(assertRemoteCryptoV2(connect(url))).rejects.toThrow(BackendUnreachableError)
  const { error, status } = await connect(url).from('user_keys').select('user_id').retry(false)
  expect(error && toRequestError({ error, status })).toBeInstanceOf(BackendUnreachableError)
})

test('sends the token, the key and the encryption format with every request', async () => {
  const sentHeaders: unknown[] = []
  const url = await startServer((request, response) => {
    const { authorization, apikey, 'x-orvale-sync-format': format } = request.headers
    sentHeaders.push({ authorization, apikey, format })
    response.setHeader('Content-Type', 'application/json').end('[]')
  })
  await connect(url).from('user_keys').select('user_id')
  expect(sentHeaders).toEqual([{ authorization: 'Bearer token', apikey: 'key', format: '2' }])
})

test('aborts a response that is too large', async () => {
  const url = await startServer((_request, response) => {
    response.write('x'.repeat(100))
  })
  const response = limitBodySize(await fetch(url), 99)
  await expect(response.text()).rejects.toSatisfy(shouldRetryWithFewerRows)
})

test('aborts a request after the timeout or by the caller’s signal, and reports the reason', async () => {
  const url = await startServer(() => {})
  await expect(createTimeoutFetch(50)(url)).rejects.toThrow('Supabase request timed out after 50ms')
  const stalledUrl = await startServer((_request, response) => void response.writeHead(200).write('{"half":'))
  const stalledResponse = await createTimeoutFetch(200)(stalledUrl)
  await expect(stalledResponse.text()).rejects.toThrow('Supabase request timed out after 200ms')
  const signal = AbortSignal.abort(new Error('The caller has had enough'))
  await expect(createTimeoutFetch(5000)(url, { signal })).rejects.toThrow('The caller has had enough')
})

test.each<[string, RequestListener, boolean]>([
  ['the backend does not respond in time', () => {}, true],
  ['the body does not arrive in time', (_request, response) => void response.writeHead(200).write('[{"id":'), true],
  [
    'the database cancels the statement',
    (_request, response) => {
      const body = { code: '57014', message: 'canceling statement due to statement timeout' }
      response.writeHead(500, { 'Content-Type': 'application/json' }).end(JSON.stringify(body))
    },
    true,
  ],
  ['the connection is closed', (request) => void request.socket.destroy(), false],
])('decides whether to try again with fewer rows when %s', async (_case, respond, expected) => {
  const { error } = await connect(await startServer(respond), 200)
    .from('entries')
    .select('id')
    .retry(false)
  expect([error !== null, shouldRetryWithFewerRows(error)]).toEqual([true, expected])
})
