/** What a window hears when it asks for something of a reflection that can't be. The first thing that is wrong is told. */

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

const ask = (channel: string, ...args: unknown[]) => answerRequest(channel, args, {} as ShellWindow)
const refusalOf = (channel: string, ...args: unknown[]) =>
  ask(channel, ...args).then(
    (answer) => answer,
    (error: Error) => error.message,
  )

const GONE = '6a1f6f0e-0d55-4a3e-9d43-3b6a0f1c2d3e'
const model = 'kimi-k3-1-pro'
const message = { chat_id: GONE, role: 'user', content: 'Why?' }
const turn = { streamId: 's', reflectionId: GONE, triggerUserMessageId: 'm', model }
const invalid = (channel: string) => `Invalid payload for IPC handler '${channel}'`

test('a locked journal refuses, and a malformed request hears of its own fault first where nothing is read for that', async () => {
  clearDEK()
  const notFound = 'Chat not found'
  for (const [channel, args, answer] of [
    ['db:chats:list', [], []],
    ['db:chats:listJournal', [{}], []],
    ['db:chats:getOldestJournalDate', [], null],
    ['db:chats:getById', [GONE], null],
    ['db:chats:create', [{}], 'No active user'],
    ['db:chats:rename', [GONE, {}], notFound],
    ['db:chats:delete', [GONE], notFound],
    ['db:chatMessages:listByChatId', [GONE], notFound],
    ['db:chatMessages:append', [message], 'No active user'],
    ['db:chatMessages:deleteFrom', [GONE, 1], 'db:chatMessages:deleteFrom expects two string ids'],
    ['db:chatMessages:deleteFrom', [GONE, GONE, 'yes'], 'Invalid entry excerpt reset option'],
    ['db:chatMessages:deleteFrom', [GONE, GONE], notFound],
    ['db:chatMessages:getRewind', [''], 'Invalid chat ID'],
    ['db:chatMessages:stageRewind', [GONE, GONE, ''], notFound],
    ['db:reflectionPersonas:list', [], []],
    ['db:reflectionPersonas:create', [{}], 'No active user'],
    ['chat:turn:start', [{ ...turn, reasoningEffort: 'xhigh' }], invalid('chat:turn:start')],
    ['chat:turn:start', [turn], { success: false, error: { code: 'turn_start_failed', message: 'No active user' } }],
    ['chat:turn:get', ['x'.repeat(65)], invalid('chat:turn:get')],
    ['chat:context:preview', [{ href: 'x'.repeat(241) }], invalid('chat:context:preview')],
    ['chat:context:preview', [{ href: 'x' }], null],
    ['chat:attention:get', [GONE], null],
    ['chat:attention:acknowledge', [{ reflectionId: GONE, assistantMessageId: GONE }], { acknowledged: false }],
  ] as const) {
    expect(await refusalOf(channel, ...args), channel).toEqual(answer)
  }
})

test('a reflection that is gone, being answered or being rewritten takes no more', async () => {
  const id = addRow('chats', {})
  const prompt = addRow('chat_messages', { chat_id: id })
  expect(await refusalOf('db:chatMessages:append', { ...message, message_kind: 'trigger' })).toBe(
    'Trigger messages must be created with an entry chat',
  )
  expect(await refusalOf('db:chatMessages:append', message)).toBe('Chat not found')
  expect(await refusalOf('db:chats:updatePersona', id, { personaId: GONE })).toBe('Persona not found')

  const answering = vi.spyOn(getReflectionTurnManager(), 'isAnswering').mockReturnValue(true)
  const wait = 'Wait for this answer to finish before rewinding'
  expect(await refusalOf('db:chatMessages:stageRewind', id, prompt, '')).toBe(wait)
  expect(await refusalOf('db:chats:updateJournalMemory', id, { enabled: false })).toBe(
    'Wait for the reply to finish before changing journal memory',
  )
  answering.mockReturnValue(false)
  await ask('db:chatMessages:stageRewind', id, prompt, '')
  expect(await refusalOf('db:chatMessages:append', { ...message, chat_id: id })).toBe(
    'Restore or send the pending rewind first',
  )
  expect(await ask('chat:turn:start', { ...turn, reflectionId: id })).toMatchObject({ success: false })
  const commit = 'db:chatMessages:commitRewind'
  expect(await refusalOf(commit, id, prompt, '')).toBe(invalid(commit))
  expect(await ask(commit, id, prompt, ' New ')).toMatchObject({ content: 'New', model: 'test-model' })

  const abort = vi.spyOn(getReflectionTurnManager(), 'abortTurn')
  expect(await ask('db:chats:delete', id)).toEqual({ success: true })
  expect(abort).toHaveBeenCalledWith(id)
  expect(await refusalOf('db:chats:delete', id)).toBe('Chat not found')
})

test('an answer counts as seen only when it is the newest', async () => {
  const reflectionId = addRow('chats', {})
  const [older, newer] = ['', ''].map(() => addRow('chat_messages', { chat_id: reflectionId, role: 'assistant' }))
  for (const id of [older, newer]) {
    markReflectionAnswerUnseen({ reflectionId, assistantMessageId: id as string, createdAt: '2026-01-01' })
  }
  const see = (assistantMessageId: unknown) => ask('chat:attention:acknowledge', { reflectionId, assistantMessageId })
  expect(await see(older)).toEqual({ acknowledged: false })
  expect(await ask('chat:attention:get', reflectionId)).toMatchObject({ assistantMessageId: newer })
  expect([await see(newer), await see(newer)]).toEqual([{ acknowledged: true }, { acknowledged: false }])
})

test('a link shows what it leads to, wherever that lies today', async () => {
  const text = (words: string) => [{ type: 'paragraph', content: [{ type: 'text', text: words, styles: {} }] }]
  addRow('entries', { entry_date: '2026-03-01', content: JSON.stringify(text('a'.repeat(6001))) })
  const chat_id = addRow('chats', { name: ' ' })
  const say = (role: 'user' | 'assistant', content: string, second: number) =>
    addRow('chat_messages', { chat_id, role, content, updated_at: `2026-03-01T10:00:0${second}.000Z` })
  const question = say('user', 'Was it *cold*?', 1)
  const answer = say('assistant', 'It was [very cold](citation:S1).', 2)
  const preview = (source: Parameters<typeof createReflectionContextHref>[0], reflectionId?: string) =>
    ask('chat:context:preview', { href: createReflectionContextHref(source), ...(reflectionId && { reflectionId }) })

  // Another device made the day's row anew, with an id of its own.
  const day = await preview({ kind: 'entry', id: 'another', date: '2026-03-01' })
  expect(day).toMatchObject({ date: '2026-03-01', content: `${'a'.repeat(5999)}…`, truncated: true })
  const exchange = { title: 'Chat', content: 'You: Was it *cold*?\n\nOrvale: It was very cold.', truncated: false }
  for (const messageId of [question, answer]) {
    expect(await preview({ kind: 'reflection', id: chat_id, messageId })).toMatchObject(exchange)
  }
  expect(await preview({ kind: 'reflection', id: chat_id, messageId: answer }, chat_id)).toBeNull()
  const forgetful = addRow('chats', { journal_memory_enabled: false })
  expect(await preview({ kind: 'entry', id: 'another', date: '2026-03-01' }, forgetful)).toBeNull()
  expect(await preview({ kind: 'entry', id: 'another', date: '2026-03-02' })).toBeNull()
})
