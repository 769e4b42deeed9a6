/*
 * Checks how the messages of a reflection are ordered, paged, appended and deleted in a test
 * journal. Rows that need a chosen time, id or sync state go in through addRow, the others through
 * appendMessage. Results are mostly read back with getMessagesByChatId, so its sort by time, then
 * id, decides the expected lists.
 */
import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import {
  appendMessage,
  appendMessageToLiveChat,
  deleteMessagesFrom,
  getMessagesByChatId,
  keepMessageOrder,
} from './chat-messages.ts'
import { getChatSummary, setChatSummary } from './chats.ts'

useTestJournal()

const contents = (chatId: string) => getMessagesByChatId(chatId).map(({ content }) => content)

test('keeps messages in the order in which they were added, even if the clock is behind', () => {
  const chatId = addRow('chats', {})
  // The stored message is a minute ahead of the clock. The appended ones can only sort after it if
  // their write times pass it, rather than follow the clock.
  const future = new Date(Date.now() + 60_000).toISOString()
  addRow('chat_messages', { chat_id: chatId, content: 'from another device', updated_at: future })
  for (const content of ['one', 'two', 'three']) appendMessage({ chatId, role: 'user', content })
  expect(contents(chatId)).toEqual(['from another device', 'one', 'two', 'three'])
})

test('reads a long reflection in parts, starting from its end', () => {
  const chatId = addRow('chats', {})
  for (const content of ['one', 'two', 'three', 'four', 'five']) appendMessage({ chatId, role: 'user', content })
  const last = getMessagesByChatId(chatId, { limit: 2 })
  // The page ends just before "four", the oldest message of the last page, so the two newest of
  // the remaining three are returned.
  const before = getMessagesByChatId(chatId, { before: last[0]?.id, limit: 2 })
  expect([before, last].map((part) => part.map(({ content }) => content))).toEqual([
    ['two', 'three'],
    ['four', 'five'],
  ])
})

test('keeps a reply below its question when the backend gives the question a later time', () => {
  const chat_id = addRow('chats', {})
  const at = (ms: number) => new Date(Date.UTC(2026, 0, 1) + ms).toISOString()
  for (const [content, ms] of [
    ['question', 0],
    ['answer', 10],
    ['thanks', 11],
    ['later', 500],
  ] as const) {
    addRow('chat_messages', { chat_id, content, updated_at: at(ms), sync_status: 'dirty' })
  }
  const push = getDatabase().prepare(
    "update chat_messages set updated_at = ?, sync_status = 'synced' where content = 'question'",
  )
  // Puts the question at 100 ms as the only synced message, which is after its still unsynced
  // replies at 10 and 11 ms.
  push.run(at(100))
  // The second call must not change anything.
  for (const _ of [1, 2]) keepMessageOrder([chat_id, chat_id])
  const times = getMessagesByChatId(chat_id).map(({ content, updated_at }) => [content, updated_at])
  // The first free time is 101, so "answer" moves from 10 to 101 and "thanks" from 11 to 102.
  // "later" is already past 103 and keeps its 500.
  expect(times).toEqual([
    ['question', at(100)],
    ['answer', at(101)],
    ['thanks', at(102)],
    ['later', at(500)],
  ])
})

test('adds no message to a deleted reflection', () => {
  const chatId = addRow('chats', { deleted_at: '2026-01-01T00:00:00.000Z' })
  const message = { chatId, role: 'user', content: 'late' } as const
  expect(appendMessageToLiveChat(message)).toBeNull()
  expect(() => appendMessage(message)).toThrow('Chat is no longer available')
  expect(contents(chatId)).toEqual([])
})

test('deletes a message with all later ones, and the summary', () => {
  const chat_id = addRow('chats', {})
  const updated_at = '2026-01-01T10:00:00.000Z'
  const excerpt = '<focused_writing>"a"</focused_writing><full_entry_background>"b"</full_entry_background>'
  addRow('chat_messages', { chat_id, id: 'a', content: excerpt, message_kind: 'trigger', updated_at })
  // All four messages share one time, so only their ids order them, and deleting from "d" must not
  // take the others along.
  for (const id of ['b', 'c', 'd']) addRow('chat_messages', { chat_id, id, content: id, updated_at })
  addRow('chat_messages', { chat_id: addRow('chats', {}), id: 'other' })

  // The first message belongs to another reflection, and the second is no excerpt. Both calls
  // throw before the summary is cleared, so it must survive.
  const refused: [string, boolean, string][] = [
    ['other', false, 'Message is no longer available'],
    ['b', true, 'Reset requires an entry excerpt'],
  ]
  setChatSummary(chat_id, 'So far', 'b')
  for (const [id, keep, refusal] of refused) expect(() => deleteMessagesFrom(chat_id, id, keep)).toThrow(refusal)
  expect(getChatSummary(chat_id)?.summary).toBe('So far')

  expect(deleteMessagesFrom(chat_id, 'd')).toEqual({ deleted: 1 })
  expect(contents(chat_id)).toEqual([excerpt, 'b', 'c'])
  // The summary only reached "b", but deleting any message clears it.
  expect(getChatSummary(chat_id)).toEqual({ summary: null, summary_up_to_message_id: null })
  expect(deleteMessagesFrom(chat_id, 'a', true)).toEqual({ deleted: 2 })
  expect(contents(chat_id)).toEqual([excerpt])
})
