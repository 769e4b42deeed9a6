/** Tests complete replies, with the real AI client and the local AI service. */

import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ChatBody } from '#dev/ai-proxy/requests.ts'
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
let updates: ReflectionTurnSnapshot[]
let stopListening = () => {}
let isValidToken = (_token: string) => true

beforeAll(async () => {
  service = await startAiProxy({
    port: 0,
    keepsLog: true,
    readToken: (token) => (isValidToken(token) ? {} : 'expired'),
  })
})
afterAll(() => service.close())

useTestJournal()

beforeEach(() => {
  getSessionTokenService().setSession('token')
  turns = new ReflectionTurnManager(service.url)
  updates = []
  const send = (channel: string, turn: unknown) => {
    if (channel === 'chat:turn:update') updates.push(turn as ReflectionTurnSnapshot)
  }
  stopListening = registerNoticeWindow({ isDestroyed: false, send })
})
afterEach(() => {
  turns.interruptActiveTurns()
  stopListening()
  service.reset()
  isValidToken = () => true
})

function sendMessage(content: string, chatId = addRow('chats', { name: null })) {
  const { id } = appendMessage({ chatId, role: 'user', content })
  return startTurn(chatId, id)
}

function startTurn(reflectionId: string, triggerUserMessageId: string) {
  turns.startTurn({ streamId: 's', reflectionId, triggerUserMessageId, model: 'deepseek-v4-1-flash' })
  return reflectionId
}

const waitForEnd = (chatId: string) =>
  vi.waitFor(
    () => {
      expect(turns.isAnswering(chatId)).toBe(false)
      return turns.getTurn(chatId) as ReflectionTurnSnapshot
    },
    { interval: 10 },
  )

const getRequests = (kind: string) => service.log.filter((request) => request.kind === kind)
/** The second message of each request, which comes after the system prompt. */
const getSecondMessages = (kind: string) =>
  getRequests(kind).map(({ body }) => String((body as ChatBody).messages[1]?.content))

const lastUpdate = () => updates.at(-1) as ReflectionTurnSnapshot
const waitForStreaming = () => vi.waitFor(() => expect(updates.at(-1)?.status).toBe('streaming'), { interval: 5 })
const messageRoles = (chatId: string) => getMessagesByChatId(chatId).map(({ role }) => role)

const findMomentsCall = {
  id: 'call_0',
  type: 'function',
  function: { name: 'find_moments', arguments: '{"query": "lake"}' },
} as const

test('answers with journal sources, stores the answer and generates a title', async () => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01' })
  const name = 'Swim in the lake'
  const momentId = addRow('moments', { entry_id, name, summary: 'You swam in the cold lake.', date: '2026-03-01' })
  const chatId = sendMessage('When was I last at the lake?')
  const turn = await waitForEnd(chatId)
  expect(turn).toMatchObject({ status: 'completed', finishReason: 'stop', activeTools: [] })
  expect(turn.content).toContain(`[${name}](citation:S1)`)
  expect(turn.citations).toMatchObject([{ key: 'S1', type: 'moment', id: momentId }])
  expect(turn.activity).toMatchObject([{ type: 'tool', name: 'find_moments', status: 'completed' }])

  const [, answer] = getMessagesByChatId(chatId)
  expect(answer).toMatchObject({ id: turn.assistantMessage?.id, content: turn.content, role: 'assistant' })
  expect(JSON.parse(answer?.work_log ?? '').items).toEqual([{ type: 'tool', name: 'find_moments' }])
  expect(listChats()[0]?.unseen_assistant_message_id).toBe(answer?.id)
  await vi.waitFor(() => expect(getChatById(chatId)?.name).toMatch(/lake/i))

  const statuses = updates.map(({ status }) => status)
  expect(statuses.toSorted((a, b) => STATUS_ORDER.indexOf(a) - STATUS_ORDER.indexOf(b))).toEqual(statuses)
  expect(updates.find(({ status }) => status === 'completed')?.assistantMessage?.id).toBe(answer?.id)
})

const STATUS_ORDER = ['submitted', 'streaming', 'completed']

test('stores nothing of a stopped reply, and can answer the same question again', async () => {
  service.disturb({ kind: 'reply', content: 'word '.repeat(2000), pieceMs: 20, times: 1 })
  const chatId = sendMessage('How are you?')
  await waitForStreaming()
  expect(turns.abortTurn(chatId)).toEqual({ success: true })
  expect(await waitForEnd(chatId)).toMatchObject({ status: 'aborted', content: '', assistantMessage: null })
  await vi.waitFor(() => expect(getRequests('reply')[0]?.isGivenUp).toBe(true))
  expect(messageRoles(chatId)).toEqual(['user'])
  expect(turns.abortTurn(chatId)).toEqual({ success: false })

  startTurn(chatId, getMessagesByChatId(chatId)[0]?.id ?? '')
  expect((await waitForEnd(chatId)).status).toBe('completed')
  expect(messageRoles(chatId)).toEqual(['user', 'assistant'])
})

test('fails if the model calls tools even in its last request, which offers none', async () => {
  service.disturb({ kind: 'reply', content: '', toolCalls: [findMomentsCall], finishReason: 'tool_calls' })
  const chatId = sendMessage('When was I last at the lake?')
  const turn = await waitForEnd(chatId)
  expect(turn.error).toMatchObject({ code: 'stream_failed', message: 'Orvale could not finish the journal lookup.' })
  // All calls have the same id, because some models number their calls from 0 in each response.
  expect(turn.activity.filter((item) => item.type === 'tool' && item.status === 'completed')).toHaveLength(16)
  const toolCounts = getRequests('reply').map(({ body }) => (body as ChatBody).tools?.length ?? 0)
  expect(toolCounts).toEqual([...Array(16).fill(6), 0])
  expect(messageRoles(chatId)).toEqual(['user'])
})

test.each([
  ['only reasoning', { reasoning: 'Where to begin?', content: '', finishReason: 'length' }],
  ['white space', { content: ' \n\n ' }],
  ['text removed by a content filter', { content: '', finishReason: 'content_filter' }],
  ['a citation of an unknown source', { content: '[](citation:S9)' }],
])('fails if the answer contains no text: %s', async (_, said) => {
  service.disturb({ kind: 'reply', toolCalls: [findMomentsCall], times: 1 })
  service.disturb({ kind: 'reply', toolCalls: [], ...said })
  const chatId = sendMessage('What do I keep putting off?')
  expect(await waitForEnd(chatId)).toMatchObject({ status: 'error', error: { code: 'stream_failed' } })
  expect(messageRoles(chatId)).toEqual(['user'])
})

test('removes older reasoning from the request when it gets too large', async () => {
  const reasoning = 'hm '.repeat(16_000)
  service.disturb({ kind: 'reply', reasoning, toolCalls: [findMomentsCall], times: 8 })
  expect(await waitForEnd(sendMessage('When?'))).toMatchObject({ status: 'completed' })
  const reasoningCounts = getRequests('reply').map(
    ({ body }) => (body as ChatBody).messages.filter((message) => 'reasoning_content' in message).length,
  )
  expect(reasoningCounts).toEqual([0, 1, 2, 3, 4, 5, 6, 1, 2])
})

test('keeps the name that the user has chosen while the title was being generated', async () => {
  service.disturb({ kind: 'title', delayMs: 300 })
  const chatId = sendMessage('How was Lisbon?')
  await waitForEnd(chatId)
  // The title request of an earlier test may arrive first.
  await vi.waitFor(() => expect(getSecondMessages('title').join()).toContain('Lisbon'))
  updateChatName(chatId, 'Mine')
  const before = updates.length
  await vi.waitFor(() => expect(updates.length).toBeGreaterThan(before))
  expect(getChatById(chatId)?.name).toBe('Mine')
})

test('uses a valid access token for each request', async () => {
  service.disturb({ kind: 'reply', toolCalls: [findMomentsCall], times: 3 })
  const chatId = sendMessage('When was I last at the lake?')
  // Each request replaces the token, and the service accepts only the newest one.
  const seen: string[] = []
  isValidToken = (token) => {
    seen.push(token)
    const isValid = token === `token ${seen.length - 1}`
    getSessionTokenService().setSession(`token ${seen.length}`)
    return isValid
  }
  getSessionTokenService().setSession('token 0')
  expect((await waitForEnd(chatId)).status).toBe('completed')
  expect(seen.length).toBeGreaterThan(4)
})

test('sends no updates while the journal is locked, but stores the answer', async () => {
  service.disturb({ kind: 'reply', content: 'word '.repeat(40), pieceMs: 20 })
  const chatId = sendMessage('How are you?')
  await waitForStreaming()
  const { length } = updates
  clearDEK()
  expect(turns.getTurn(chatId)).toBeNull()
  expect(() => startTurn(chatId, 'any')).toThrow('No active user')
  await vi.waitFor(() => expect(turns.isAnswering(chatId)).toBe(false))
  expect(updates).toHaveLength(length)
  setDEK(testDek())
  expect(turns.getTurn(chatId)?.status).toBe('completed')
  expect(messageRoles(chatId)).toEqual(['user', 'assistant'])
})

test('fails if the answer can not be stored', async () => {
  getDatabase().exec(
    "create trigger full before insert on chat_messages when new.role = 'assistant' begin select raise(abort, 'disk full'); end",
  )
  const chatId = sendMessage('How are you?')
  expect(await waitForEnd(chatId)).toMatchObject({
    status: 'error',
    error: { code: 'stream_failed', message: 'disk full' },
  })
  getDatabase().exec('drop trigger full')
  startTurn(chatId, getMessagesByChatId(chatId)[0]?.id ?? '')
  expect((await waitForEnd(chatId)).status).toBe('completed')
})

test('stores and sends nothing after a reply was interrupted', async () => {
  service.disturb({ kind: 'reply', pieceMs: 20 })
  const chatId = sendMessage('How are you?')
  await waitForStreaming()
  const { length } = updates
  turns.interruptActiveTurns()
  expect([turns.hasActiveTurns(), turns.getTurn(chatId)]).toEqual([false, null])
  await vi.waitFor(() => expect(getRequests('reply')[0]?.isGivenUp).toBe(true))
  await sleep(150)
  expect([updates.length, messageRoles(chatId)]).toEqual([length, ['user']])
})

test('sends growing text at most ten times a second, and no update after the end', async () => {
  service.disturb({ kind: 'reply', content: 'word '.repeat(300), pieceMs: 1 })
  const chatId = sendMessage('How are you?')
  const { startedAt, completedAt } = await waitForEnd(chatId)
  const seconds = (Date.parse(completedAt ?? '') - Date.parse(startedAt)) / 1000
  const streamed = updates.filter(({ status }) => status === 'streaming')
  expect(streamed.length).toBeLessThan(seconds * 10 + 3)
  await sleep(150)
  expect(lastUpdate().status).toBe('completed')
})

const LINK_PREFIX = REFLECTION_CONTEXT_LINK_PREFIX

test('sends up to six linked journal records together with the question', async () => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01' })
  const moments = Array.from({ length: 7 }, (_, index) =>
    addRow('moments', { entry_id, name: `Walk ${index}`, content: `Steps ${index}` }),
  )
  const link = (id: string) => `[a *walk*](${LINK_PREFIX}moment/${id})`
  const six = moments.slice(0, 6).map(link)
  const turn = await waitForEnd(sendMessage(`Compare ${[...six, six[2]].join(' ')}`))
  expect(turn).toMatchObject({ status: 'completed', citations: [{ key: 'S1', id: moments[0] }, {}, {}] })
  const [question] = getSecondMessages('reply')
  expect(question).toContain(
    'a walk (selected context 6) a walk (selected context 3)\n\nSelected journal context (JSON):\n[{',
  )

  service.reset()
  const getErrorMessage = async (content: string, chatId?: string) =>
    (await waitForEnd(sendMessage(content, chatId))).error?.message
  expect(await getErrorMessage(moments.map(link).join(' '))).toBe('A message can include up to 6 sources.')
  const unavailable = 'A selected source is unavailable. Rewind the message to remove or replace it.'
  const chatId = addRow('chats', {})
  const said = appendMessage({ chatId, role: 'user', content: 'Before' }).id
  expect(await getErrorMessage(`[this](${LINK_PREFIX}reflection/${chatId}/${said})`, chatId)).toBe(unavailable)
  expect(await getErrorMessage(link('gone'))).toBe(unavailable)
  expect(getRequests('reply')).toEqual([])
})

test('replaces the older messages of a long conversation by a summary of all their text', async () => {
  const chatId = addRow('chats', { name: 'Long' })
  const messageText = (index: number) =>
    `Exchange ${index}: ${`the lake was cold on day ${index}, "again".\n`.repeat(150)}`
  for (let index = 0; index < 60; index++) {
    appendMessage({ chatId, role: index % 2 ? 'assistant' : 'user', content: messageText(index) })
  }
  const turn = await waitForEnd(sendMessage('And today?', chatId))
  expect(turn).toMatchObject({ status: 'completed', activity: [{ name: '__summary__', status: 'completed' }, {}] })
  expect(messageRoles(chatId)).toHaveLength(62)

  const summarised = getSecondMessages('summary')
  const [sent] = getRequests('reply').map(({ body }) => JSON.stringify((body as ChatBody).messages))
  expect(summarised.length).toBeGreaterThan(1)
  const isSummarized = (index: number) => summarised.some((text) => text.includes(messageText(index).trim()))
  for (let index = 0; index < 60; index++) {
    expect(
      isSummarized(index) !== sent?.includes(JSON.stringify(messageText(index)).slice(1, -1)),
      `message ${index}`,
    ).toBe(true)
  }
})

test('requests a shorter summary if the first one was cut off', async () => {
  const chatId = addRow('chats', { name: 'Long' })
  appendMessage({ chatId, role: 'user', content: 'Look' })
  appendMessage({ chatId, role: 'assistant', content: 'the lake was cold, '.repeat(30_000) })
  service.disturb({ kind: 'summary', finishReason: 'length', times: 1 })
  expect(await waitForEnd(sendMessage('And today?', chatId))).toMatchObject({ status: 'completed' })
  const wordLimits = getRequests('summary').map(({ body }) => JSON.stringify(body).match(/at most (\d+) words/)?.[1])
  expect(wordLimits.slice(0, 3)).toEqual(['1200', '400', '1200'])
})

test('splits a message that is too long for one summary, without losing a character', async () => {
  const chatId = addRow('chats', { name: 'Long' })
  const long = 'a🙂🌊'.repeat(40_000)
  appendMessage({ chatId, role: 'user', content: 'Look' })
  appendMessage({ chatId, role: 'assistant', content: long })
  expect(await waitForEnd(sendMessage('And today?', chatId))).toMatchObject({ status: 'completed' })
  const pieces = getSecondMessages('summary').map((content) => content.split('### assistant\n')[1] ?? '')
  expect(pieces.length).toBeGreaterThan(2)
  expect(pieces.every((piece) => piece.isWellFormed())).toBe(true)
  expect(pieces.join('') === long).toBe(true)
})
