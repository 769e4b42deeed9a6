/** Tests all requests to the AI service with the local AI service and a real account on the local backend. */

import { connect, createServer } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { type AiProxy, type AiProxyOptions, startAiProxy } from '#dev/ai-proxy/server.ts'
import { type Backend, startBackend } from '#dev/backend/server.ts'
import { DEFAULT_SWITCHES } from '#dev/backend/switches.ts'
import { listen } from '#dev/listen.ts'
import { signUp, type TestAccount } from '#dev/test-account.ts'
import { ExtractionDraftOutputSchema } from '../analysis/extraction-schemas.ts'
import { configureLogger } from '../logging/logger.ts'
import { analysisRequestPolicy } from './analysis-policy.ts'
import { callChatCompletion } from './chat-completion.ts'
import { postChat } from './chat-post.ts'
import type { AccessToken } from './chat-types.ts'
import { decidePredicate } from './decisions.ts'
import { createEmbeddings } from './embeddings.ts'
import { PromptService } from './prompts/prompt-service.ts'
import { generateObject } from './structured-output.ts'
import { getTinfoilVerificationDocument } from './transport.ts'

let backend: Backend
let service: AiProxy
let account: TestAccount
const loggedErrors: string[] = []

const startService = (options: AiProxyOptions = {}) =>
  startAiProxy({ port: 0, readToken: backend.readToken, keepsLog: true, ...options })

beforeAll(async () => {
  configureLogger({ consoleLevel: 'warn', fileLogging: false })
  vi.spyOn(console, 'error').mockImplementation((line) => void loggedErrors.push(String(line)))
  backend = await startBackend({ port: 0 })
  service = await startService()
  account = await signUp(backend)
})

afterEach(() => {
  service.reset()
  loggedErrors.length = 0
  Object.assign(backend.switches, DEFAULT_SWITCHES)
})

afterAll(async () => {
  await service.close()
  await backend.close()
})

const connection = () => ({ accessToken: account.accessToken as AccessToken, proxyUrl: service.url })
const getEligibility = (text: string, options: object = {}) =>
  decidePredicate(text, 'Is there anything to remember?', { ...connection(), model: 'decision-small', ...options })

const ENTRY = [
  'It rained all morning and the kitchen roof dripped again.',
  'In the afternoon I had my first piano lesson with Clara.',
  'She let me play with both hands, and I laughed at every wrong note.',
]
const numberedLines = ENTRY.map((text, index) => JSON.stringify({ id: index + 1, text }))
const promptVariables = { journal_entry: `${numberedLines[0]}\n\n${numberedLines[1]}\n${numberedLines[2]}` }

const extractMoments = async (options: object = {}) => {
  const { messages } = await new PromptService().getPrompt('entry_extraction', promptVariables)
  const llm = { ...connection(), model: 'deepseek-v4-1-flash', ...options }
  return (await generateObject(messages, ExtractionDraftOutputSchema, 'entry_extraction', llm)).moments
}

test('extracts moments from an entry, and sends and receives only encrypted text', async () => {
  const traffic: Buffer[] = []
  const relay = createServer((clientSocket) => {
    const serviceSocket = connect(Number(new URL(service.url).port), '127.0.0.1')
    for (const socket of [clientSocket, serviceSocket])
      socket.on('data', (bytes) => traffic.push(bytes)).on('error', () => {})
    clientSocket.pipe(serviceSocket).pipe(clientSocket)
  })
  const { url: proxyUrl } = await listen(relay as never, 0)

  expect(await getEligibility(ENTRY.join('\n'), { proxyUrl })).toBeGreaterThan(0.5)
  for (const streaming of [false, true]) {
    const moments = await extractMoments({ proxyUrl, streaming })
    expect(moments.map(({ name }) => name).join()).toMatch(/piano lesson/i)
    const assignedLines = moments.flatMap(({ source_ranges }) =>
      source_ranges.flatMap(({ first, last }) => Array.from({ length: last - first + 1 }, (_, index) => first + index)),
    )
    expect(assignedLines.sort()).toEqual([1, 2, 3])
  }
  const sentText = Buffer.concat(traffic).toString('latin1')
  expect(sentText).toContain('/v1/chat/completions')
  for (const word of ['piano', 'Clara', 'kitchen', 'moments']) expect(sentText).not.toContain(word)
  relay.close()
})

test('a request with an expired token fails, unless the client can get a new token', async () => {
  backend.switches.tokenSeconds = 2
  const accessToken = await account.signIn()
  backend.switches.clockOffsetSeconds = 3
  await expect(getEligibility('A day.', { accessToken })).rejects.toMatchObject({
    name: 'TinfoilProxyPlaintextError',
    status: 401,
  })
  expect(await getEligibility('A long day.', { accessToken: account.signIn })).toBeGreaterThan(0.5)
  await expect(getEligibility('A day.', { accessToken: () => null })).rejects.toThrow('There is no session')
})

test('uses the new key after the AI service was restarted', async () => {
  expect(await getEligibility('A long day.')).toBeGreaterThan(0.5)
  const port = Number(new URL(service.url).port)
  await service.close()
  await expect(getEligibility('A long day.')).rejects.toThrow()
  service = await startService({ port })
  expect(await getEligibility('A long day.')).toBeGreaterThan(0.5)
})

test.each([
  ['sends nothing', 0],
  ['stops sending in the middle of a response', 2],
])('a request ends after its timeout if the AI service %s', async (_case, silentAfter) => {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  const collecting = setInterval(collectGarbage, 20)
  try {
    service.disturb({ silentAfter })
    const startedAt = performance.now()
    await expect(extractMoments({ streaming: true, timeout: 2000 })).rejects.toMatchObject({ name: 'TimeoutError' })
    expect(performance.now() - startedAt).toBeGreaterThan(1950)
    // On a slow computer, the timeout may end before the request is sent.
    await expect.poll(() => service.log.every(({ isGivenUp }) => isGivenUp)).toBe(true)
  } finally {
    clearInterval(collecting)
  }
})

test('a request that is cancelled during the response ends at once', async () => {
  service.disturb({ silentAfter: 2 })
  const cancellation = new AbortController()
  const request = extractMoments({ streaming: true, signal: cancellation.signal })
  await expect.poll(() => service.log.length).toBe(1)
  setTimeout(() => cancellation.abort(new Error('Stopped by the user')), 50)
  await expect(request).rejects.toThrow('Stopped by the user')
  await expect.poll(() => service.log[0]?.isGivenUp).toBe(true)
  expect(loggedErrors).toEqual([])
})

test('reads a stream that is split inside an emoji, and rejects one that is incomplete', async () => {
  const content = 'Both hands 🎹 at once'
  const request = { messages: (await new PromptService().getPrompt('entry_extraction', promptVariables)).messages }
  const schema = { name: 'entry_extraction', schema: {}, strict: true as const }
  const requestChat = () =>
    callChatCompletion(
      { ...request, response_format: { type: 'json_schema', json_schema: schema } },
      { ...connection(), model: 'gemma4-31b', streaming: true },
    )
  service.disturb({ content, pieceBytes: 7, times: 1 })
  expect((await requestChat()).choices?.[0]?.message?.content).toBe(content)

  service.disturb({ content, withoutDone: true })
  await expect(requestChat()).rejects.toThrow('Streaming chat completion ended without DONE marker')
  expect(loggedErrors).toHaveLength(1)
  expect(loggedErrors[0]).toContain('ai.chat.failed')
  expect(loggedErrors[0]).not.toContain('hands')
})

test('a rate limit and a failure stop all background requests, but no conversation', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  try {
    const analyse = (text: string) => analysisRequestPolicy.run(undefined, (signal) => getEligibility(text, { signal }))
    service.disturb({ holding: 'first', status: 429, times: 1 })
    const first = analyse('The first page.')
    await vi.waitUntil(() => analysisRequestPolicy.rateLimited)
    const second = analyse('Another page.')
    await vi.advanceTimersByTimeAsync(59_000)
    expect(service.log).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(1000)
    expect(await Promise.all([first, second])).toEqual([0.95, 0.95])

    service.disturb({ holding: 'unlucky', status: 503 })
    service.disturb({ holding: 'slow', silentAfter: 0 })
    const slow = analyse('A slow page.')
    await expect(analyse('An unlucky page.')).rejects.toThrow('status=503')
    await expect(slow).rejects.toThrow('Analysis paused')
    await expect(analyse('A third page.')).rejects.toThrow('Analysis paused')
    const chat = { messages: [{ role: 'user' as const, content: 'User: Hello' }] }
    const base = { ...connection(), model: 'gpt-oss-120b' }
    service.disturb({ holding: 'Hello', body: { choices: [] } })
    expect((await postChat({ base, request: chat, streaming: false })).response.status).toBe(200)

    analysisRequestPolicy.resume()
    expect(await analyse('A third page.')).toBe(0.95)
  } finally {
    vi.useRealTimers()
  }
})

test('a refused text pauses background work only if it was sent to the embedding model', async () => {
  service.disturb({ status: 413 })
  const runInBackground = (request: (signal: AbortSignal) => Promise<unknown>) =>
    analysisRequestPolicy.run(undefined, request)
  await expect(runInBackground((signal) => getEligibility('A page.', { signal }))).rejects.toThrow('status=413')
  expect([service.log.length, analysisRequestPolicy.blocked]).toEqual([2, false])
  await expect(runInBackground((signal) => createEmbeddings(['A page.'], { ...connection(), signal }))).rejects.toThrow(
    'status=413',
  )
  expect(analysisRequestPolicy.blocked).toBe(true)
  analysisRequestPolicy.resume()
})

test('the local AI service has no attestation', async () => {
  await expect(getTinfoilVerificationDocument(service.url)).rejects.toThrow('proves nothing')
})
