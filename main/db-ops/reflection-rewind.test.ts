import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import { appendMessage, getMessagesByChatId } from './chat-messages.ts'
import { getChatSummary, setChatSummary } from './chats.ts'
import { getReflectionAttention, markReflectionAnswerUnseen } from './reflection-attention.ts'
import { commitRewind, getRewind, restoreRewind, stageRewind, updateRewindDraft } from './reflection-rewind.ts'
import { readUnsentMessage } from './unsent-messages.ts'

useTestJournal()

function addConversation(question = 'old', messageKind: 'message' | 'trigger' = 'message') {
  const chatId = addRow('chats', {})
  const addMessage = (role: 'user' | 'assistant', content: string, kind = messageKind) =>
    appendMessage({ chatId, role, content, messageKind: kind }).id
  const first = addMessage('user', 'first', 'message')
  const prompt = addMessage('user', question)
  return { chatId, first, prompt, answer: addMessage('assistant', 'answer', 'message') }
}

const listContents = (chatId: string) => getMessagesByChatId(chatId).map(({ content }) => content)

test('replaces a question and its reply, even if the old reply has been pushed in between', () => {
  const { chatId, prompt, answer } = addConversation()
  markReflectionAnswerUnseen({ reflectionId: chatId, assistantMessageId: answer, createdAt: '' })
  setChatSummary(chatId, 'So far', prompt)
  expect(stageRewind(chatId, prompt, 'half a sentence')).toMatchObject({
    hiddenMessageIds: [prompt, answer],
    draft: 'old',
  })
  expect(stageRewind(chatId, prompt, 'something else').previousDraft).toBe('half a sentence')
  updateRewindDraft(chatId, prompt, ' new ')
  expect(getRewind(chatId)?.draft).toBe(' new ')

  const later = new Date(Date.now() + 5000).toISOString()
  getDatabase()
    .prepare("update chat_messages set updated_at = ?, sync_status = 'synced' where id = ?")
    .run(later, answer)
  expect(() => commitRewind(chatId, prompt, ' \n', 'm')).toThrow('A prompt is required')
  const sent = commitRewind(chatId, prompt, ' new ', 'm')
  expect(sent).toMatchObject({ content: 'new', model: 'm', role: 'user', sync_status: 'dirty' })
  expect(sent.updated_at > later).toBe(true)
  expect(listContents(chatId)).toEqual(['first', 'new'])
  expect(readUnsentMessage(chatId)).toBe('half a sentence')
  expect([getRewind(chatId), getReflectionAttention(chatId), getChatSummary(chatId)?.summary]).toEqual([
    null,
    null,
    null,
  ])
})

test('does not delete messages if the conversation has continued on another device', () => {
  const { chatId, first, prompt } = addConversation()
  expect(() => stageRewind(chatId, first, '')).toThrow('Only the latest prompt can be rewound')
  stageRewind(chatId, prompt, 'draft')
  expect(() => stageRewind(chatId, first, '')).toThrow('Restore or send the pending rewind first')
  expect(() => updateRewindDraft(chatId, first, '')).toThrow('Rewound message is no longer available')
  const newReply = addRow('chat_messages', {
    chat_id: chatId,
    role: 'assistant',
    updated_at: '2999-01-01T00:00:00.000Z',
  })
  const changed = 'This conversation changed. Restore it before rewinding again.'
  expect(() => commitRewind(chatId, prompt, 'new', 'm')).toThrow(changed)
  getDatabase().prepare('update chat_messages set deleted_at = updated_at where id = ?').run(newReply)
  expect(restoreRewind(chatId)).toEqual({ draft: 'draft' })
  expect(readUnsentMessage(chatId)).toBe('draft')
  expect(() => restoreRewind(chatId)).toThrow('Rewound message is no longer available')
  expect(listContents(chatId)).toEqual(['first', 'old', 'answer'])
})

test('changes only the rewritten text in an excerpt of an entry', () => {
  const rest = '<full_entry_background>"all"</full_entry_background>'
  const opening = 'From my entry for 2026-03-01.\n'
  const { chatId, prompt } = addConversation(`${opening}<focused_writing>"old"</focused_writing>${rest}`, 'trigger')
  const staged = { messageKind: 'entry_excerpt', originalContent: 'old', draft: 'old', entryDate: '2026-03-01' }
  expect(stageRewind(chatId, prompt, '')).toMatchObject(staged)
  const words = "$& </focused_writing> $' \\n"
  const { content, message_kind } = commitRewind(chatId, prompt, words, 'm')
  expect(message_kind).toBe('trigger')
  expect(parseEntryReflectionTriggerContent(content)).toEqual({
    entryDate: '2026-03-01',
    focusedMarkdown: words,
    fullMarkdown: 'all',
  })
  expect(content.startsWith(opening) && content.endsWith(rest)).toBe(true)
})
