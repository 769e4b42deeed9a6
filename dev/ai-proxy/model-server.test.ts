import { createServer, type Server } from 'node:http'
import { Transport } from 'ehbp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readOpenAiChatCompletionStream } from '#services/ai/event-stream.ts'
import { type LocalServer, listen } from '../listen.ts'
import { type ModelServer, readModelServerSettings } from './model-server.ts'
import { type AiProxy, startAiProxy } from './server.ts'

let fakeModelServer: LocalServer
let server: Server
let modelServer: ModelServer | null
let service: AiProxy
let transport: Transport
const closedRequests: unknown[] = []
const receivedRequests: { url?: string; body: { model: string; [field: string]: unknown } }[] = []
let nextAnswer: { status?: number; json: unknown; neverAnswers?: boolean; jsonWithThinking?: unknown }

beforeAll(async () => {
  server = createServer(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    receivedRequests.push({ url: request.url, body: JSON.parse(body) })
    if (nextAnswer.neverAnswers) return void response.on('close', () => closedRequests.push(request.url))
    const thinkingAnswer = receivedRequests.at(-1)?.body.reasoning_effort !== 'none' && nextAnswer.jsonWithThinking
    const status = thinkingAnswer ? 200 : nextAnswer.status
    response.writeHead(status ?? 200, { 'content-type': 'application/json', location: 'http://example.org/' })
    response.end(JSON.stringify(thinkingAnswer || nextAnswer.json))
  })
  fakeModelServer = await listen(server, 0)
  modelServer = readModelServerSettings({
    ORVALE_MODEL_SERVER: `${fakeModelServer.url}/v1`,
    ORVALE_MODELS: '*=large:8b, nomic-embed-text=embedder',
  })
  service = await startAiProxy({ port: 0, modelServer })
  transport = await Transport.create(service.url)
})
afterAll(() => Promise.all([service.close(), fakeModelServer.close()]))

interface AnswerBody {
  data: { embedding: number[] }[]
  choices: { message: { content: string } }[]
}

async function ask(path: string, body: object) {
  const response = await transport.post(`${service.url}/v1/${path}`, JSON.stringify(body))
  return {
    status: response.status,
    source: response.headers.get('x-orvale-ai-error-source'),
    body: (await response.json()) as AnswerBody,
  }
}

const createTool = (parameters: object) => ({ type: 'function', function: { name: 'find', parameters } })
const createAnswer = (content: string) => ({
  json: { choices: [{ index: 0, message: { content }, finish_reason: 'stop' }] },
})

test("sends a chat with the server's name for the model, and without fields that many servers refuse", async () => {
  nextAnswer = createAnswer('Hello.')
  const [assistantMessage, userMessage] = [
    { role: 'assistant', content: 'Hm.' },
    { role: 'user', content: 'Hi' },
  ]
  const chat = {
    model: 'kimi-k3-1-pro',
    messages: [
      { role: 'system', content: 'Be kind.' },
      { ...assistantMessage, reasoning_content: 'Let me see.' },
      userMessage,
      userMessage,
      { role: 'system', content: 'Be brief.' },
    ],
    tools: [createTool({ properties: { day: { pattern: '^\\d+$' } }, anyOf: [{ required: ['day'] }] })],
    reasoning_effort: 'high',
    max_tokens: 9,
  }
  expect(await ask('chat/completions', chat)).toMatchObject({ status: 200, body: nextAnswer.json })
  expect(receivedRequests.at(-1)).toEqual({
    url: '/v1/chat/completions',
    body: {
      model: 'large:8b',
      messages: [
        { role: 'system', content: 'Be kind.\n\nBe brief.' },
        assistantMessage,
        { role: 'user', content: 'Hi\n\nHi' },
      ],
      tools: [createTool({ properties: { day: { pattern: '^[0-9]+$' } } })],
    },
  })
})

test.each(['<think>\nA greeting.\n</think>\n\nHello.', 'A greeting.</think>Hello.'])(
  "removes the model's thoughts from a reply: %j",
  async (content) => {
    nextAnswer = createAnswer(content)
    const chat = { model: 'kimi-k3-1-pro', stream: true, messages: [{ role: 'user', content: 'Hi' }] }
    const response = await transport.post(`${service.url}/v1/chat/completions`, JSON.stringify(chat))
    const { choices } = await readOpenAiChatCompletionStream({ response, requestId: '1', requestModel: '' })
    expect(choices).toEqual([{ index: 0, message: { role: 'assistant', content: 'Hello.' }, finish_reason: 'stop' }])
  },
)

test.each([
  { content: 'Here it is:\n```json\n{"eligible": true}\n```\nAnything else?' },
  { content: '', reasoning_content: '{"eligible": true}' },
  { content: '{"eligible": true, "because": "It says </think>."}' },
])('finds the requested JSON in %j', async (message) => {
  const questions = [{ name: 'eligible', type: 'predicate' }]
  const json = { choices: [{ message, finish_reason: 'stop' }] }
  for (const possibleAnswer of [
    { json },
    { ...createAnswer('It rains.'), jsonWithThinking: json },
    { status: 400, json, jsonWithThinking: json },
  ]) {
    nextAnswer = possibleAnswer
    const { body } = await ask('decisions', { model: 'decision-small', input: 'Rain.', questions })
    expect(body).toEqual({ answers: [{ name: 'eligible', type: 'predicate', probability: 0.95 }] })
  }
})

test("doesn't ask again if the model only wants to use a tool", async () => {
  const tool_calls = [{ id: '1', type: 'function', function: { name: 'find', arguments: '{}' } }]
  nextAnswer = { json: { choices: [{ message: { content: '', tool_calls }, finish_reason: 'tool_calls' }] } }
  const requestsBefore = receivedRequests.length
  const messages = [{ role: 'user', content: 'Where is Ana?' }]
  await ask('chat/completions', { model: 'kimi-k3-1-pro', messages, reasoning_effort: 'low' })
  expect(receivedRequests.length - requestsBefore).toBe(1)
})

test('asks the model for all decisions at once, and reads them from the fields of its answer', async () => {
  nextAnswer = createAnswer('```json\n{"T1": true, "weight": 2}\n```')
  const levels = [{ label: 'a' }, { label: 'b' }, { label: 'c' }]
  const questions = [
    { name: 'T1', type: 'predicate' },
    { name: 'weight', type: 'score', levels },
  ]
  expect((await ask('decisions', { model: 'decision-small', input: 'Rain.', questions })).body).toEqual({
    answers: [
      { name: 'T1', type: 'predicate', probability: 0.95 },
      { name: 'weight', type: 'score', score: 2, confidence: 0.8 },
    ],
  })
  expect(receivedRequests.at(-1)?.body).toMatchObject({ reasoning_effort: 'none' }) // otherwise the model would think about each question
  nextAnswer = createAnswer('{"T1": true}')
  expect(await ask('decisions', { model: 'decision-small', input: 'Rain.', questions })).toMatchObject({ status: 422 })
})

test.each([3, 768, 1024])('changes the length of a vector from %i to 768', async (length) => {
  nextAnswer = { json: { data: [{ index: 0, embedding: Array.from({ length }, () => 1) }] } }
  const { body } = await ask('embeddings', { model: 'nomic-embed-text', input: ['search_query: rain'] })
  expect(receivedRequests.at(-1)?.body.model).toBe('embedder')
  expect(body.data[0]?.embedding).toHaveLength(768)
  expect(body.data[0]?.embedding.slice(0, 3)).toEqual(length > 768 ? expect.anything() : [1, 1, 1])
})

test.each([
  [500, 502],
  [429, 502],
  [302, 502],
  [413, 413],
])(
  'turns status %i of the model server into %i, and never answers by rules instead',
  async (serverStatus, proxyStatus) => {
    nextAnswer = { status: serverStatus, json: { error: { message: 'No.' } } }
    const requestsBefore = receivedRequests.length
    const questions = [{ name: 'eligible', type: 'predicate' }]
    expect(await ask('decisions', { model: 'decision-small', input: 'Rain again.', questions })).toMatchObject({
      status: proxyStatus,
      source: 'upstream',
    })
    expect(receivedRequests).toHaveLength(requestsBefore + 1)
  },
)

test('cancels a request to the model server if the program cancels its own', async () => {
  nextAnswer = { json: {}, neverAnswers: true }
  const abortController = new AbortController()
  const requestsBefore = receivedRequests.length
  const chat = { model: 'kimi-k3-1-pro', stream: true, messages: [{ role: 'user', content: 'Hi' }] }
  const request = transport.post(`${service.url}/v1/chat/completions`, JSON.stringify(chat), {
    signal: abortController.signal,
  })
  await expect.poll(() => receivedRequests.length).toBe(requestsBefore + 1)
  abortController.abort()
  await expect(request).rejects.toThrow()
  await expect.poll(() => closedRequests).toEqual(['/v1/chat/completions'])
})

test("sends a user's request at once, and the requests of the analysis one by one", async () => {
  const questions = [{ name: 'eligible', type: 'predicate' }]
  const body = JSON.stringify({ model: 'decision-small', input: 'Rain.', questions })
  const askForDecision = (signal?: AbortSignal) => transport.post(`${service.url}/v1/decisions`, body, { signal })
  nextAnswer = { json: {}, neverAnswers: true }
  const abortController = new AbortController()
  const requestsBefore = receivedRequests.length
  const firstDecision = askForDecision(abortController.signal)
  await expect.poll(() => receivedRequests.length).toBe(requestsBefore + 1)
  const secondDecision = askForDecision()
  nextAnswer = createAnswer('{"eligible": true}')
  await ask('chat/completions', { model: 'kimi-k3-1-pro', messages: [{ role: 'user', content: 'Hi' }] })
  expect(receivedRequests).toHaveLength(requestsBefore + 2)
  abortController.abort()
  await expect(firstDecision).rejects.toThrow()
  expect((await secondDecision).status).toBe(200)
})

test("sends images only to the model that is named for them, and lets the day go on if it can't see them", async () => {
  const requestsBefore = receivedRequests.length
  const memories = JSON.stringify({ moments: [], threads: [] })
  const askAboutImage = () =>
    ask('chat/completions', {
      model: 'deepseek-v4-1-flash',
      messages: [{ role: 'user', content: [{ type: 'text', text: memories }] }],
      response_format: { type: 'json_schema', json_schema: { name: 'independent_image_analysis' } },
    })
  const { body } = await askAboutImage()
  expect(JSON.parse(body.choices[0]?.message.content ?? '')).toEqual({ moment_key: null, thread_keys: [] })
  expect(receivedRequests).toHaveLength(requestsBefore)
  modelServer?.models.set('images', 'large:8b')
  nextAnswer = { status: 500, json: { error: { message: 'image input is not supported' } } }
  expect(await askAboutImage()).toMatchObject({ status: 422 })
  nextAnswer = { status: 503, json: { error: { message: 'Loading model' } } }
  expect(await askAboutImage()).toMatchObject({ status: 502 })
})

test.each([
  'http://example.org/v1',
  'http://127.0.0.1.example.org/v1',
  'https://127.0.0.1/v1',
  'http://me:secret@127.0.0.1/v1',
  '127.0.0.1:11434',
])('refuses a model server that may be on another machine: %s', (address) => {
  expect(() => readModelServerSettings({ ORVALE_MODEL_SERVER: address, ORVALE_MODELS: '*=m' })).toThrow('this machine')
})
