/** The responses to requests about reflections that can't be carried out. The first problem decides the error. */

import { beforeAll, expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { createReflectionContextHref } from '#shared/reflection-context-links.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { getReflectionTurnManager } from '../chat/turn-manager.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { markReflectionAnswerUnseen } from '../db-ops/reflection-attention.ts'
import { answerRequest } from '../ipc/requests.ts'
import { registerChatHandlers } from './chat.ts'
import { registerChatMessagesHandlers } from './database/chat-messages.ts'
import { registerChatsHandlers } from './database/chats.ts'
import { registerReflectionPersonasHandlers } from './database/reflection-personas.ts'

beforeAll(() => {
  registerChatHandlers()
  registerChatsHandlers()
  registerChatMessagesHandlers()
  registerReflectionPersonasHandlers()
})

useTestJournal()

const request = (channel: string, ...args: unknown[]) => answerRequest(channel, args, {} as ShellWindow)
const requestResultOrError = (channel: string, ...args: unknown[]) =>
  request(channel, ...args).then(
    (result) => result,
    (error: Error) => error.message,
  )

const MISSING_ID = '6a1f6f0e-0d55-4a3e-9d43-3b6a0f1c2d3e'
const model = 'kimi-k3-1-pro'
const message = { chat_id: MISSING_ID, role: 'user', content: 'Why?' }
const turn = { streamId: 's', reflectionId: MISSING_ID, triggerUserMessageId: 'm', model }
const invalid = (channel: string) => `Invalid payload for IPC handler '${channel}'`

test('requests fail or return nothing while the journal is locked, and some validate their arguments first', async () => {
  clearDEK()
  const notFound = 'Chat not found'
  for (const [channel, args, expected] of [
    ['db:chats:list', [], []],
    ['db:chats:listJournal', [{}], []],
    ['db:chats:getOldestJournalDate', [], null],
    ['db:chats:getById', [MISSING_ID], null],
    ['db:chats:create', [{}], 'No active user'],
    ['db:chats:rename', [MISSING_ID, {}], notFound],
    ['db:chats:delete', [MISSING_ID], notFound],
    ['db:chatMessages:listByChatId', [MISSING_ID], notFound],
    ['db:chatMessages:append', [message], 'No active user'],
    ['db:chatMessages:deleteFrom', [MISSING_ID, 1], 'db:chatMessages:deleteFrom expects two string ids'],
    ['db:chatMessages:deleteFrom', [MISSING_ID, MISSING_ID, 'yes'], 'Invalid entry excerpt reset option'],
    ['db:chatMessages:deleteFrom', [MISSING_ID, MISSING_ID], notFound],
    ['db:chatMessages:getRewind', [''], 'Invalid chat ID'],
    ['db:chatMessages:stageRewind', [MISSING_ID, MISSING_ID, ''], notFound],
    ['db:reflectionPersonas:list', [], []],
    ['db:reflectionPersonas:create', [{}], 'No active user'],
    ['chat:turn:start', [{ ...turn, reasoningEffort: 'xhigh' }], invalid('chat:turn:start')],
    ['chat:turn:start', [turn], { success: false, error: { code: 'turn_start_failed', message: 'No active user' } }],
    ['chat:turn:get', ['x'.repeat(65)], invalid('chat:turn:get')],
    ['chat:context:preview', [{ href: 'x'.repeat(241) }], invalid('chat:context:preview')],
    ['chat:context:preview', [{ href: 'x' }], null],
    ['chat:attention:get', [MISSING_ID], null],
    [
      'chat:attention:acknowledge',
      [{ reflectionId: MISSING_ID, assistantMessageId: MISSING_ID }],
      { acknowledged: false },
    ],
  ] as const) {
    expect(await requestResultOrError(channel, ...args), channel).toEqual(expected)
  }
})

test("a reflection can't be changed if it is deleted, being answered or being rewound", async () => {
  const id = addRow('chats', {})
  const prompt = addRow('chat_messages', { chat_id: id })
  expect(await requestResultOrError('db:chatMessages:append', { ...message, message_kind: 'trigger' })).toBe(
    'Trigger messages must be created with an entry chat',
  )
  expect(await requestResultOrError('db:chatMessages:append', message)).toBe('Chat not found')
  expect(await requestResultOrError('db:chats:updatePersona', id, { personaId: MISSING_ID })).toBe('Persona not found')

  const isAnswering = vi.spyOn(getReflectionTurnManager(), 'isAnswering').mockReturnValue(true)
  const wait = 'Wait for this answer to finish before rewinding'
  expect(await requestResultOrError('db:chatMessages:stageRewind', id, prompt, '')).toBe(wait)
  expect(await requestResultOrError('db:chats:updateJournalMemory', id, { enabled: false })).toBe(
    'Wait for the reply to finish before changing journal memory',
  )
  isAnswering.mockReturnValue(false)
  await request('db:chatMessages:stageRewind', id, prompt, '')
  expect(await requestResultOrError('db:chatMessages:append', { ...message, chat_id: id })).toBe(
    'Restore or send the pending rewind first',
  )
  expect(await request('chat:turn:start', { ...turn, reflectionId: id })).toMatchObject({ success: false })
  const commit = 'db:chatMessages:commitRewind'
  expect(await requestResultOrError(commit, id, prompt, '')).toBe(invalid(commit))
  expect(await request(commit, id, prompt, ' New ')).toMatchObject({ content: 'New', model: 'test-model' })

  const abort = vi.spyOn(getReflectionTurnManager(), 'abortTurn')
  expect(await request('db:chats:delete', id)).toEqual({ success: true })
  expect(abort).toHaveBeenCalledWith(id)
  expect(await requestResultOrError('db:chats:delete', id)).toBe('Chat not found')
})

test('only the newest reply can be marked as seen', async () => {
  const reflectionId = addRow('chats', {})
  const [older, newer] = ['', ''].map(() => addRow('chat_messages', { chat_id: reflectionId, role: 'assistant' }))
  for (const id of [older, newer]) {
    markReflectionAnswerUnseen({ reflectionId, assistantMessageId: id as string, createdAt: '2026-01-01' })
  }
  const markAsSeen = (assistantMessageId: unknown) =>
    request('chat:attention:acknowledge', { reflectionId, assistantMessageId })
  expect(await markAsSeen(older)).toEqual({ acknowledged: false })
  expect(await request('chat:attention:get', reflectionId)).toMatchObject({ assistantMessageId: newer })
  expect([await markAsSeen(newer), await markAsSeen(newer)]).toEqual([{ acknowledged: true }, { acknowledged: false }])
})

test('the preview of a link finds its target, even if the id has changed', async () => {
  const createContent = (text: string) => [{ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] }]
  addRow('entries', { entry_date: '2026-03-01', content: JSON.stringify(createContent('a'.repeat(6001))) })
  const chat_id = addRow('chats', { name: ' ' })
  const addMessage = (role: 'user' | 'assistant', content: string, second: number) =>
    addRow('chat_messages', { chat_id, role, content, updated_at: `2026-03-01T10:00:0${second}.000Z` })
  const question = addMessage('user', 'Was it *cold*?', 1)
  const answer = addMessage('assistant', 'It was [very cold](citation:S1).', 2)
  const preview = (source: Parameters<typeof createReflectionContextHref>[0], reflectionId?: string) =>
    request('chat:context:preview', {
      href: createReflectionContextHref(source),
      ...(reflectionId && { reflectionId }),
    })

  // Another device may have created the day's row again, with another id.
  const day = await preview({ kind: 'entry', id: 'another', date: '2026-03-01' })
  expect(day).toMatchObject({ date: '2026-03-01', content: `${'a'.repeat(5999)}…`, truncated: true })
  const exchange = { title: 'Chat', content: 'You: Was it *cold*?\n\nOrvale: It was very cold.', truncated: false }
  for (const messageId of [question, answer]) {
    expect(await preview({ kind: 'reflection', id: chat_id, messageId })).toMatchObject(exchange)
  }
  expect(await preview({ kind: 'reflection', id: chat_id, messageId: answer }, chat_id)).toBeNull()
  const chatWithoutMemory = addRow('chats', { journal_memory_enabled: false })
  expect(await preview({ kind: 'entry', id: 'another', date: '2026-03-01' }, chatWithoutMemory)).toBeNull()
  expect(await preview({ kind: 'entry', id: 'another', date: '2026-03-02' })).toBeNull()
})
