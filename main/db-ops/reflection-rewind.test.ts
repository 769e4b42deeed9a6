import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import { appendMessage, getMessagesByChatId } from './chat-messages.ts'
import { getChatSummary, setChatSummary } from './chats.ts'
import { getReflectionAttention, markReflectionAnswerUnseen } from './reflection-attention.ts'
import { commitRewind, getRewind, restoreRewind, stageRewind, updateRewindDraft } from './reflection-rewind.ts'

useTestJournal()

function converse(question = 'old', messageKind: 'message' | 'trigger' = 'message') {
  const chatId = addRow('chats', {})
  const say = (role: 'user' | 'assistant', content: string, kind = messageKind) =>
    appendMessage({ chatId, role, content, messageKind: kind }).id
  const first = say('user', 'first', 'message')
  const prompt = say('user', question)
  return { chatId, first, prompt, answer: say('assistant', 'answer', 'message') }
}

const contents = (chatId: string) => getMessagesByChatId(chatId).map(({ content }) => content)

test('a question is asked anew, although its old answer was pushed meanwhile', () => {
  const { chatId, prompt, answer } = converse()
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
  expect(contents(chatId)).toEqual(['first', 'new'])
  expect([getRewind(chatId), getReflectionAttention(chatId), getChatSummary(chatId)?.summary]).toEqual([
    null,
    null,
    null,
  ])
})

test('a conversation that went on elsewhere is not cut', () => {
  const { chatId, first, prompt } = converse()
  expect(() => stageRewind(chatId, first, '')).toThrow('Only the latest prompt can be rewound')
  stageRewind(chatId, prompt, 'draft')
  expect(() => stageRewind(chatId, first, '')).toThrow('Restore or send the pending rewind first')
  expect(() => updateRewindDraft(chatId, first, '')).toThrow('Rewound message is no longer available')
  const more = addRow('chat_messages', { chat_id: chatId, role: 'assistant', updated_at: '2999-01-01T00:00:00.000Z' })
  const changed = 'This conversation changed. Restore it before rewinding again.'
  expect(() => commitRewind(chatId, prompt, 'new', 'm')).toThrow(changed)
  getDatabase().prepare('update chat_messages set deleted_at = updated_at where id = ?').run(more)
  expect(restoreRewind(chatId)).toEqual({ draft: 'draft' })
  expect(() => restoreRewind(chatId)).toThrow('Rewound message is no longer available')
  expect(contents(chatId)).toEqual(['first', 'old', 'answer'])
})

test('an excerpt of an entry keeps everything but the words that were rewritten', () => {
  const rest = '<full_entry_background>"all"</full_entry_background>'
  const opening = 'From my entry for 2026-03-01.\n'
  const { chatId, prompt } = converse(`${opening}<focused_writing>"old"</focused_writing>${rest}`, 'trigger')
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
