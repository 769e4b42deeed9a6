import { createServer, type Server } from 'node:http'
import { Transport } from 'ehbp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readOpenAiChatCompletionStream } from '#services/ai/event-stream.ts'
import { type Listening, listen } from '../listen.ts'
import { type ModelServer, readModelServer } from './model-server.ts'
import { type AiProxy, startAiProxy } from './server.ts'

let model: Listening
let server: Server
let modelServer: ModelServer | null
let service: AiProxy
let transport: Transport
const left: unknown[] = []
const asked: { url?: string; body: { model: string; [field: string]: unknown } }[] = []
let answer: { status?: number; json: unknown; isSlow?: boolean; toThinkers?: unknown }

beforeAll(async () => {
  server = createServer(async (request, response) => {
    let body = ''
    for await (const piece of request) body += piece
    asked.push({ url: request.url, body: JSON.parse(body) })
    if (answer.isSlow) return void response.on('close', () => left.push(request.url))
    const toThinkers = asked.at(-1)?.body.reasoning_effort !== 'none' && answer.toThinkers
    const status = toThinkers ? 200 : answer.status
    response.writeHead(status ?? 200, { 'content-type': 'application/json', location: 'http://example.org/' })
    response.end(JSON.stringify(toThinkers || answer.json))
  })
  model = await listen(server, 0)
  modelServer = readModelServer({
    ORVALE_MODEL_SERVER: `${model.url}/v1`,
    ORVALE_MODELS: '*=large:8b, nomic-embed-text=embedder',
  })
  service = await startAiProxy({ port: 0, modelServer })
  transport = await Transport.create(service.url)
})
afterAll(() => Promise.all([service.close(), model.close()]))

interface Answered {
  data: { embedding: number[] }[]
  choices: { message: { content: string } }[]
}

async function ask(path: string, body: object) {
  const response = await transport.post(`${service.url}/v1/${path}`, JSON.stringify(body))
  return {
    status: response.status,
    source: response.headers.get('x-orvale-ai-error-source'),
    body: (await response.json()) as Answered,
  }
}

const toolWith = (parameters: object) => ({ type: 'function', function: { name: 'find', parameters } })
const said = (content: string) => ({ json: { choices: [{ index: 0, message: { content }, finish_reason: 'stop' }] } })

test('a chat reaches the model under its own name, without what many servers refuse', async () => {
  answer = said('Hello.')
  const [thought, question] = [
    { role: 'assistant', content: 'Hm.' },
    { role: 'user', content: 'Hi' },
  ]
  const chat = {
    model: 'kimi-k3-1-pro',
    messages: [
      { role: 'system', content: 'Be kind.' },
      { ...thought, reasoning_content: 'Let me see.' },
      question,
      question,
      { role: 'system', content: 'Be brief.' },
    ],
    tools: [toolWith({ properties: { day: { pattern: '^\\d+$' } }, anyOf: [{ required: ['day'] }] })],
    reasoning_effort: 'high',
    max_tokens: 9,
  }
  expect(await ask('chat/completions', chat)).toMatchObject({ status: 200, body: answer.json })
  expect(asked.at(-1)).toEqual({
    url: '/v1/chat/completions',
    body: {
      model: 'large:8b',
      messages: [{ role: 'system', content: 'Be kind.\n\nBe brief.' }, thought, { role: 'user', content: 'Hi\n\nHi' }],
      tools: [toolWith({ properties: { day: { pattern: '^[0-9]+$' } } })],
    },
  })
})

test.each(['<think>\nA greeting.\n</think>\n\nHello.', 'A greeting.</think>Hello.'])(
  'a reply holds no thoughts: %j',
  async (content) => {
    answer = said(content)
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
])('an answer of a given form is found in %j', async (message) => {
  const questions = [{ name: 'eligible', type: 'predicate' }]
  const json = { choices: [{ message, finish_reason: 'stop' }] }
  for (const given of [{ json }, { ...said('It rains.'), toThinkers: json }, { status: 400, json, toThinkers: json }]) {
    answer = given
    const { body } = await ask('decisions', { model: 'decision-small', input: 'Rain.', questions })
    expect(body).toEqual({ answers: [{ name: 'eligible', type: 'predicate', probability: 0.95 }] })
  }
})

test('a reply that only looks something up is asked for once', async () => {
  const tool_calls = [{ id: '1', type: 'function', function: { name: 'find', arguments: '{}' } }]
  answer = { json: { choices: [{ message: { content: '', tool_calls }, finish_reason: 'tool_calls' }] } }
  const before = asked.length
  const messages = [{ role: 'user', content: 'Where is Ana?' }]
  await ask('chat/completions', { model: 'kimi-k3-1-pro', messages, reasoning_effort: 'low' })
  expect(asked.length - before).toBe(1)
})

test('decisions become one chat, and its fields their answers', async () => {
  answer = said('```json\n{"T1": true, "weight": 2}\n```')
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
  expect(asked.at(-1)?.body).toMatchObject({ reasoning_effort: 'none' }) // a model that thinks would do so for each question
  answer = said('{"T1": true}')
  expect(await ask('decisions', { model: 'decision-small', input: 'Rain.', questions })).toMatchObject({ status: 422 })
})

test.each([3, 768, 1024])('a vector of %i numbers becomes one of 768', async (length) => {
  answer = { json: { data: [{ index: 0, embedding: Array.from({ length }, () => 1) }] } }
  const { body } = await ask('embeddings', { model: 'nomic-embed-text', input: ['search_query: rain'] })
  expect(asked.at(-1)?.body.model).toBe('embedder')
  expect(body.data[0]?.embedding).toHaveLength(768)
  expect(body.data[0]?.embedding.slice(0, 3)).toEqual(length > 768 ? expect.anything() : [1, 1, 1])
})

test.each([
  [500, 502],
  [429, 502],
  [302, 502],
  [413, 413],
])('when the model server answers %i, the program sees %i and never the rules', async (theirs, ours) => {
  answer = { status: theirs, json: { error: { message: 'No.' } } }
  const before = asked.length
  const questions = [{ name: 'eligible', type: 'predicate' }]
  expect(await ask('decisions', { model: 'decision-small', input: 'Rain again.', questions })).toMatchObject({
    status: ours,
    source: 'upstream',
  })
  expect(asked).toHaveLength(before + 1)
})

test('a request that the program gives up is given up by the model server too', async () => {
  answer = { json: {}, isSlow: true }
  const leaving = new AbortController()
  const before = asked.length
  const chat = { model: 'kimi-k3-1-pro', stream: true, messages: [{ role: 'user', content: 'Hi' }] }
  const request = transport.post(`${service.url}/v1/chat/completions`, JSON.stringify(chat), { signal: leaving.signal })
  await expect.poll(() => asked.length).toBe(before + 1)
  leaving.abort()
  await expect(request).rejects.toThrow()
  await expect.poll(() => left).toEqual(['/v1/chat/completions'])
})

test('a reply passes by what the analysis asks, of which one question waits for the other', async () => {
  const questions = [{ name: 'eligible', type: 'predicate' }]
  const body = JSON.stringify({ model: 'decision-small', input: 'Rain.', questions })
  const decide = (signal?: AbortSignal) => transport.post(`${service.url}/v1/decisions`, body, { signal })
  answer = { json: {}, isSlow: true }
  const leaving = new AbortController()
  const before = asked.length
  const first = decide(leaving.signal)
  await expect.poll(() => asked.length).toBe(before + 1)
  const second = decide()
  answer = said('{"eligible": true}')
  await ask('chat/completions', { model: 'kimi-k3-1-pro', messages: [{ role: 'user', content: 'Hi' }] })
  expect(asked).toHaveLength(before + 2)
  leaving.abort()
  await expect(first).rejects.toThrow()
  expect((await second).status).toBe(200)
})

test('a picture goes only to a model that is named for pictures, and one that sees none holds up no day', async () => {
  const before = asked.length
  const memories = JSON.stringify({ moments: [], threads: [] })
  const show = () =>
    ask('chat/completions', {
      model: 'deepseek-v4-1-flash',
      messages: [{ role: 'user', content: [{ type: 'text', text: memories }] }],
      response_format: { type: 'json_schema', json_schema: { name: 'independent_image_analysis' } },
    })
  const { body } = await show()
  expect(JSON.parse(body.choices[0]?.message.content ?? '')).toEqual({ moment_key: null, thread_keys: [] })
  expect(asked).toHaveLength(before)
  modelServer?.models.set('images', 'large:8b')
  answer = { status: 500, json: { error: { message: 'image input is not supported' } } }
  expect(await show()).toMatchObject({ status: 422 })
  answer = { status: 503, json: { error: { message: 'Loading model' } } }
  expect(await show()).toMatchObject({ status: 502 })
})

test.each([
  'http://example.org/v1',
  'http://127.0.0.1.example.org/v1',
  'https://127.0.0.1/v1',
  'http://me:secret@127.0.0.1/v1',
  '127.0.0.1:11434',
])('a journal goes to no address but one of this machine: %s', (address) => {
  expect(() => readModelServer({ ORVALE_MODEL_SERVER: address, ORVALE_MODELS: '*=m' })).toThrow('this machine')
})
