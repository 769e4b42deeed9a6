/** The client as analysis and chats use it, against the local AI service and with a real account of the local backend. */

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
const written: string[] = []

const startService = (options: AiProxyOptions = {}) =>
  startAiProxy({ port: 0, readToken: backend.readToken, keepsLog: true, ...options })

beforeAll(async () => {
  configureLogger({ consoleLevel: 'warn', fileLogging: false })
  vi.spyOn(console, 'error').mockImplementation((line) => void written.push(String(line)))
  backend = await startBackend({ port: 0 })
  service = await startService()
  account = await signUp(backend)
})

afterEach(() => {
  service.reset()
  written.length = 0
  Object.assign(backend.switches, DEFAULT_SWITCHES)
})

afterAll(async () => {
  await service.close()
  await backend.close()
})

const connection = () => ({ accessToken: account.accessToken as AccessToken, proxyUrl: service.url })
const isEligible = (text: string, options: object = {}) =>
  decidePredicate(text, 'Is there anything to remember?', { ...connection(), model: 'decision-small', ...options })

const PAGE = [
  'It rained all morning and the kitchen roof dripped again.',
  'In the afternoon I had my first piano lesson with Clara.',
  'She let me play with both hands, and I laughed at every wrong note.',
]
const numbered = PAGE.map((text, index) => JSON.stringify({ id: index + 1, text }))
const pageToCut = { journal_entry: `${numbered[0]}\n\n${numbered[1]}\n${numbered[2]}` }

const cutIntoMoments = async (options: object = {}) => {
  const { messages } = await new PromptService().getPrompt('entry_extraction', pageToCut)
  const llm = { ...connection(), model: 'deepseek-v4-1-flash', ...options }
  return (await generateObject(messages, ExtractionDraftOutputSchema, 'entry_extraction', llm)).moments
}

test('a page becomes moments, and nobody on the way can read it', async () => {
  const traffic: Buffer[] = []
  const relay = createServer((near) => {
    const far = connect(Number(new URL(service.url).port), '127.0.0.1')
    for (const side of [near, far]) side.on('data', (bytes) => traffic.push(bytes)).on('error', () => {})
    near.pipe(far).pipe(near)
  })
  const { url: proxyUrl } = await listen(relay as never, 0)

  expect(await isEligible(PAGE.join('\n'), { proxyUrl })).toBeGreaterThan(0.5)
  for (const streaming of [false, true]) {
    const moments = await cutIntoMoments({ proxyUrl, streaming })
    expect(moments.map(({ name }) => name).join()).toMatch(/piano lesson/i)
    const owned = moments.flatMap(({ source_ranges }) =>
      source_ranges.flatMap(({ first, last }) => Array.from({ length: last - first + 1 }, (_, index) => first + index)),
    )
    expect(owned.sort()).toEqual([1, 2, 3])
  }
  const seen = Buffer.concat(traffic).toString('latin1')
  expect(seen).toContain('/v1/chat/completions')
  for (const word of ['piano', 'Clara', 'kitchen', 'moments']) expect(seen).not.toContain(word)
  relay.close()
})

test('a token that runs out ends the work, unless the client may ask for the next', async () => {
  backend.switches.tokenSeconds = 2
  const accessToken = await account.signIn()
  backend.switches.clockOffsetSeconds = 3
  await expect(isEligible('A day.', { accessToken })).rejects.toMatchObject({
    name: 'TinfoilProxyPlaintextError',
    status: 401,
  })
  expect(await isEligible('A long day.', { accessToken: account.signIn })).toBeGreaterThan(0.5)
  await expect(isEligible('A day.', { accessToken: () => null })).rejects.toThrow('There is no session')
})

test('a service that was started again is asked with its new key', async () => {
  expect(await isEligible('A long day.')).toBeGreaterThan(0.5)
  const port = Number(new URL(service.url).port)
  await service.close()
  await expect(isEligible('A long day.')).rejects.toThrow()
  service = await startService({ port })
  expect(await isEligible('A long day.')).toBeGreaterThan(0.5)
})

test.each([
  ['is silent', 0],
  ['falls silent after its first words', 2],
])('a service that %s is left when the time is over', async (_case, silentAfter) => {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  const collecting = setInterval(collectGarbage, 20)
  try {
    service.disturb({ silentAfter })
    const startedAt = performance.now()
    await expect(cutIntoMoments({ streaming: true, timeout: 2000 })).rejects.toMatchObject({ name: 'TimeoutError' })
    expect(performance.now() - startedAt).toBeGreaterThan(1950)
    // On a busy machine the time may be over before the service is asked.
    await expect.poll(() => service.log.every(({ isGivenUp }) => isGivenUp)).toBe(true)
  } finally {
    clearInterval(collecting)
  }
})

test('a reply that is stopped while it is read ends at once', async () => {
  service.disturb({ silentAfter: 2 })
  const stopping = new AbortController()
  const work = cutIntoMoments({ streaming: true, signal: stopping.signal })
  await expect.poll(() => service.log.length).toBe(1)
  setTimeout(() => stopping.abort(new Error('Stopped by the writer')), 50)
  await expect(work).rejects.toThrow('Stopped by the writer')
  await expect.poll(() => service.log[0]?.isGivenUp).toBe(true)
  expect(written).toEqual([])
})

test('a stream that is cut inside an emoji arrives whole, and one without its end is no answer', async () => {
  const content = 'Both hands 🎹 at once'
  const request = { messages: (await new PromptService().getPrompt('entry_extraction', pageToCut)).messages }
  const schema = { name: 'entry_extraction', schema: {}, strict: true as const }
  const ask = () =>
    callChatCompletion(
      { ...request, response_format: { type: 'json_schema', json_schema: schema } },
      { ...connection(), model: 'gemma4-31b', streaming: true },
    )
  service.disturb({ content, pieceBytes: 7, times: 1 })
  expect((await ask()).choices?.[0]?.message?.content).toBe(content)

  service.disturb({ content, withoutDone: true })
  await expect(ask()).rejects.toThrow('Streaming chat completion ended without DONE marker')
  expect(written).toHaveLength(1)
  expect(written[0]).toContain('ai.chat.failed')
  expect(written[0]).not.toContain('hands')
})

test('background work waits, pauses and goes on together, while a conversation is answered', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  try {
    const analyse = (text: string) => analysisRequestPolicy.run(undefined, (signal) => isEligible(text, { signal }))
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

test('a refused text ends its own request and pauses nothing, unless it was for a search vector', async () => {
  service.disturb({ status: 413 })
  const run = (ask: (signal: AbortSignal) => Promise<unknown>) => analysisRequestPolicy.run(undefined, ask)
  await expect(run((signal) => isEligible('A page.', { signal }))).rejects.toThrow('status=413')
  expect([service.log.length, analysisRequestPolicy.blocked]).toEqual([2, false])
  await expect(run((signal) => createEmbeddings(['A page.'], { ...connection(), signal }))).rejects.toThrow(
    'status=413',
  )
  expect(analysisRequestPolicy.blocked).toBe(true)
  analysisRequestPolicy.resume()
})

test('a service on this machine has no proof to show', async () => {
  await expect(getTinfoilVerificationDocument(service.url)).rejects.toThrow('proves nothing')
})
