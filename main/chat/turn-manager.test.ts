/** Questions on their whole way, through the real client and the local AI service. */

import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ChatBody } from '#dev/ai-proxy/kinds.ts'
import { type AiProxy, startAiProxy } from '#dev/ai-proxy/server.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { testDek } from '#dev/test-user.ts'
import { REFLECTION_CONTEXT_LINK_PREFIX } from '#shared/reflection-context-links.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { clearDEK, setDEK } from '../crypto/unlocked-key.ts'
import { getDatabase } from '../db/connection.ts'
import { appendMessage, getMessagesByChatId } from '../db-ops/chat-messages.ts'
import { getChatById, listChats, updateChatName } from '../db-ops/chats.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { ReflectionTurnManager } from './turn-manager.ts'

let service: AiProxy
let turns: ReflectionTurnManager
let heard: ReflectionTurnSnapshot[]
let stopListening = () => {}
let isGoodToken = (_token: string) => true

beforeAll(async () => {
  service = await startAiProxy({ port: 0, keepsLog: true, readToken: (token) => (isGoodToken(token) ? {} : 'expired') })
})
afterAll(() => service.close())

useTestJournal()

beforeEach(() => {
  getSessionTokenService().setSession('token')
  turns = new ReflectionTurnManager(service.url)
  heard = []
  const send = (channel: string, turn: unknown) => {
    if (channel === 'chat:turn:update') heard.push(turn as ReflectionTurnSnapshot)
  }
  stopListening = registerNoticeWindow({ isDestroyed: false, send })
})
afterEach(() => {
  turns.interruptActiveTurns()
  stopListening()
  service.reset()
  isGoodToken = () => true
})

function ask(content: string, chatId = addRow('chats', { name: null })) {
  const { id } = appendMessage({ chatId, role: 'user', content })
  return start(chatId, id)
}

function start(reflectionId: string, triggerUserMessageId: string) {
  turns.startTurn({ streamId: 's', reflectionId, triggerUserMessageId, model: 'deepseek-v4-1-flash' })
  return reflectionId
}

const hasEnded = (chatId: string) =>
  vi.waitFor(
    () => {
      expect(turns.isAnswering(chatId)).toBe(false)
      return turns.getTurn(chatId) as ReflectionTurnSnapshot
    },
    { interval: 10 },
  )

const requests = (kind: string) => service.log.filter((request) => request.kind === kind)
/** What follows the instructions of each. */
const sentMessages = (kind: string) => requests(kind).map(({ body }) => String((body as ChatBody).messages[1]?.content))

const lastHeard = () => heard.at(-1) as ReflectionTurnSnapshot
const isStreaming = () => vi.waitFor(() => expect(heard.at(-1)?.status).toBe('streaming'), { interval: 5 })
const roles = (chatId: string) => getMessagesByChatId(chatId).map(({ role }) => role)

const findMoments = {
  id: 'call_0',
  type: 'function',
  function: { name: 'find_moments', arguments: '{"query": "lake"}' },
} as const

test('an answer has read the journal and names its sources, and the reflection gets a title', async () => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01' })
  const name = 'Swim in the lake'
  const momentId = addRow('moments', { entry_id, name, summary: 'You swam in the cold lake.', date: '2026-03-01' })
  const chatId = ask('When was I last at the lake?')
  const turn = await hasEnded(chatId)
  expect(turn).toMatchObject({ status: 'completed', finishReason: 'stop', activeTools: [] })
  expect(turn.content).toContain(`[${name}](citation:S1)`)
  expect(turn.citations).toMatchObject([{ key: 'S1', type: 'moment', id: momentId }])
  expect(turn.activity).toMatchObject([{ type: 'tool', name: 'find_moments', status: 'completed' }])

  const [, answer] = getMessagesByChatId(chatId)
  expect(answer).toMatchObject({ id: turn.assistantMessage?.id, content: turn.content, role: 'assistant' })
  expect(JSON.parse(answer?.work_log ?? '').items).toEqual([{ type: 'tool', name: 'find_moments' }])
  expect(listChats()[0]?.unseen_assistant_message_id).toBe(answer?.id)
  await vi.waitFor(() => expect(getChatById(chatId)?.name).toMatch(/lake/i))

  const statuses = heard.map(({ status }) => status)
  expect(statuses.toSorted((a, b) => ORDER.indexOf(a) - ORDER.indexOf(b))).toEqual(statuses)
  expect(heard.find(({ status }) => status === 'completed')?.assistantMessage?.id).toBe(answer?.id)
})

const ORDER = ['submitted', 'streaming', 'completed']

test('a reply that is stopped leaves nothing, and its question can be asked again', async () => {
  service.disturb({ kind: 'reply', content: 'word '.repeat(2000), pieceMs: 20, times: 1 })
  const chatId = ask('How are you?')
  await isStreaming()
  expect(turns.abortTurn(chatId)).toEqual({ success: true })
  expect(await hasEnded(chatId)).toMatchObject({ status: 'aborted', content: '', assistantMessage: null })
  await vi.waitFor(() => expect(requests('reply')[0]?.isGivenUp).toBe(true))
  expect(roles(chatId)).toEqual(['user'])
  expect(turns.abortTurn(chatId)).toEqual({ success: false })

  start(chatId, getMessagesByChatId(chatId)[0]?.id ?? '')
  expect((await hasEnded(chatId)).status).toBe('completed')
  expect(roles(chatId)).toEqual(['user', 'assistant'])
})

test('a model that only looks things up has to answer in the end', async () => {
  service.disturb({ kind: 'reply', content: '', toolCalls: [findMoments], finishReason: 'tool_calls' })
  const chatId = ask('When was I last at the lake?')
  const turn = await hasEnded(chatId)
  expect(turn.error).toMatchObject({ code: 'stream_failed', message: 'Orvale could not finish the journal lookup.' })
  // The same id each time, as some models number their calls.
  expect(turn.activity.filter((item) => item.type === 'tool' && item.status === 'completed')).toHaveLength(16)
  const offered = requests('reply').map(({ body }) => (body as ChatBody).tools?.length ?? 0)
  expect(offered).toEqual([...Array(16).fill(6), 0])
  expect(roles(chatId)).toEqual(['user'])
})

test.each([
  ['only thoughts', { reasoning: 'Where to begin?', content: '', finishReason: 'length' }],
  ['blanks', { content: ' \n\n ' }],
  ['a filter', { content: '', finishReason: 'content_filter' }],
  ['a source that it was never shown', { content: '[](citation:S9)' }],
])('an answer without a word is a failure: %s', async (_, said) => {
  service.disturb({ kind: 'reply', toolCalls: [findMoments], times: 1 })
  service.disturb({ kind: 'reply', toolCalls: [], ...said })
  const chatId = ask('What do I keep putting off?')
  expect(await hasEnded(chatId)).toMatchObject({ status: 'error', error: { code: 'stream_failed' } })
  expect(roles(chatId)).toEqual(['user'])
})

test('whoever thinks long before each look at the journal still comes to an answer', async () => {
  const reasoning = 'hm '.repeat(16_000)
  service.disturb({ kind: 'reply', reasoning, toolCalls: [findMoments], times: 8 })
  expect(await hasEnded(ask('When?'))).toMatchObject({ status: 'completed' })
  const thoughts = requests('reply').map(
    ({ body }) => (body as ChatBody).messages.filter((message) => 'reasoning_content' in message).length,
  )
  expect(thoughts).toEqual([0, 1, 2, 3, 4, 5, 6, 1, 2])
})

test('the user can rename a reflection while its title is being thought of', async () => {
  service.disturb({ kind: 'title', delayMs: 300 })
  const chatId = ask('How was Lisbon?')
  await hasEnded(chatId)
  // That of an earlier test may still arrive.
  await vi.waitFor(() => expect(sentMessages('title').join()).toContain('Lisbon'))
  updateChatName(chatId, 'Mine')
  const before = heard.length
  await vi.waitFor(() => expect(heard.length).toBeGreaterThan(before))
  expect(getChatById(chatId)?.name).toBe('Mine')
})

test('each request has a token that is good at that moment', async () => {
  service.disturb({ kind: 'reply', toolCalls: [findMoments], times: 3 })
  const chatId = ask('When was I last at the lake?')
  // The service knows only the newest.
  const seen: string[] = []
  isGoodToken = (token) => {
    seen.push(token)
    const isValid = token === `token ${seen.length - 1}`
    getSessionTokenService().setSession(`token ${seen.length}`)
    return isValid
  }
  getSessionTokenService().setSession('token 0')
  expect((await hasEnded(chatId)).status).toBe('completed')
  expect(seen.length).toBeGreaterThan(4)
})

test('a locked journal hears nothing of its reply, and has it when it is unlocked', async () => {
  service.disturb({ kind: 'reply', content: 'word '.repeat(40), pieceMs: 20 })
  const chatId = ask('How are you?')
  await isStreaming()
  const { length } = heard
  clearDEK()
  expect(turns.getTurn(chatId)).toBeNull()
  expect(() => start(chatId, 'any')).toThrow('No active user')
  await vi.waitFor(() => expect(turns.isAnswering(chatId)).toBe(false))
  expect(heard).toHaveLength(length)
  setDEK(testDek())
  expect(turns.getTurn(chatId)?.status).toBe('completed')
  expect(roles(chatId)).toEqual(['user', 'assistant'])
})

test('an answer that can not be stored is a failure', async () => {
  getDatabase().exec(
    "create trigger full before insert on chat_messages when new.role = 'assistant' begin select raise(abort, 'disk full'); end",
  )
  const chatId = ask('How are you?')
  expect(await hasEnded(chatId)).toMatchObject({
    status: 'error',
    error: { code: 'stream_failed', message: 'disk full' },
  })
  getDatabase().exec('drop trigger full')
  start(chatId, getMessagesByChatId(chatId)[0]?.id ?? '')
  expect((await hasEnded(chatId)).status).toBe('completed')
})

test('an interrupted reply changes nothing any more', async () => {
  service.disturb({ kind: 'reply', pieceMs: 20 })
  const chatId = ask('How are you?')
  await isStreaming()
  const { length } = heard
  turns.interruptActiveTurns()
  expect([turns.hasActiveTurns(), turns.getTurn(chatId)]).toEqual([false, null])
  await vi.waitFor(() => expect(requests('reply')[0]?.isGivenUp).toBe(true))
  await sleep(150)
  expect([heard.length, roles(chatId)]).toEqual([length, ['user']])
})

test('text is sent ten times a second at most, and none after the end', async () => {
  service.disturb({ kind: 'reply', content: 'word '.repeat(300), pieceMs: 1 })
  const chatId = ask('How are you?')
  const { startedAt, completedAt } = await hasEnded(chatId)
  const seconds = (Date.parse(completedAt ?? '') - Date.parse(startedAt)) / 1000
  const streamed = heard.filter(({ status }) => status === 'streaming')
  expect(streamed.length).toBeLessThan(seconds * 10 + 3)
  await sleep(150)
  expect(lastHeard().status).toBe('completed')
})

const HREF = REFLECTION_CONTEXT_LINK_PREFIX

test('picked sources are read before the question, up to six of them', async () => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01' })
  const moments = Array.from({ length: 7 }, (_, index) =>
    addRow('moments', { entry_id, name: `Walk ${index}`, content: `Steps ${index}` }),
  )
  const link = (id: string) => `[a *walk*](${HREF}moment/${id})`
  const six = moments.slice(0, 6).map(link)
  const answered = await hasEnded(ask(`Compare ${[...six, six[2]].join(' ')}`))
  expect(answered).toMatchObject({ status: 'completed', citations: [{ key: 'S1', id: moments[0] }, {}, {}] })
  const [question] = sentMessages('reply')
  expect(question).toContain(
    'a walk (selected context 6) a walk (selected context 3)\n\nSelected journal context (JSON):\n[{',
  )

  service.reset()
  const refused = async (content: string, chatId?: string) => (await hasEnded(ask(content, chatId))).error?.message
  expect(await refused(moments.map(link).join(' '))).toBe('A message can include up to 6 sources.')
  const unavailable = 'A selected source is unavailable. Rewind the message to remove or replace it.'
  const chatId = addRow('chats', {})
  const said = appendMessage({ chatId, role: 'user', content: 'Before' }).id
  expect(await refused(`[this](${HREF}reflection/${chatId}/${said})`, chatId)).toBe(unavailable)
  expect(await refused(link('gone'))).toBe(unavailable)
  expect(requests('reply')).toEqual([])
})

test('a conversation that outgrows its model goes on from notes, into which every word went', async () => {
  const chatId = addRow('chats', { name: 'Long' })
  const wordsOf = (index: number) => `Exchange ${index}: ${`the lake was cold on day ${index}, "again".\n`.repeat(150)}`
  for (let index = 0; index < 60; index++) {
    appendMessage({ chatId, role: index % 2 ? 'assistant' : 'user', content: wordsOf(index) })
  }
  const turn = await hasEnded(ask('And today?', chatId))
  expect(turn).toMatchObject({ status: 'completed', activity: [{ name: '__summary__', status: 'completed' }, {}] })
  expect(roles(chatId)).toHaveLength(62)

  const summarised = sentMessages('summary')
  const [sent] = requests('reply').map(({ body }) => JSON.stringify((body as ChatBody).messages))
  expect(summarised.length).toBeGreaterThan(1)
  const isWhole = (index: number) => summarised.some((text) => text.includes(wordsOf(index).trim()))
  for (let index = 0; index < 60; index++) {
    expect(isWhole(index) !== sent?.includes(JSON.stringify(wordsOf(index)).slice(1, -1)), `message ${index}`).toBe(
      true,
    )
  }
})

test('notes that are too long for their room are written once more, and end no conversation', async () => {
  const chatId = addRow('chats', { name: 'Long' })
  appendMessage({ chatId, role: 'user', content: 'Look' })
  appendMessage({ chatId, role: 'assistant', content: 'the lake was cold, '.repeat(30_000) })
  service.disturb({ kind: 'summary', finishReason: 'length', times: 1 })
  expect(await hasEnded(ask('And today?', chatId))).toMatchObject({ status: 'completed' })
  const limits = requests('summary').map(({ body }) => JSON.stringify(body).match(/at most (\d+) words/)?.[1])
  expect(limits.slice(0, 3)).toEqual(['1200', '400', '1200'])
})

test('a message that is too long for one summary goes into several, letter by letter', async () => {
  const chatId = addRow('chats', { name: 'Long' })
  const long = 'a🙂🌊'.repeat(40_000)
  appendMessage({ chatId, role: 'user', content: 'Look' })
  appendMessage({ chatId, role: 'assistant', content: long })
  expect(await hasEnded(ask('And today?', chatId))).toMatchObject({ status: 'completed' })
  const pieces = sentMessages('summary').map((content) => content.split('### assistant\n')[1] ?? '')
  expect(pieces.length).toBeGreaterThan(2)
  expect(pieces.every((piece) => piece.isWellFormed())).toBe(true)
  expect(pieces.join('') === long).toBe(true)
})
