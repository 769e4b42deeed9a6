/*
 * Checks the life of a reflection from creation to deletion, along with the tables that hang on
 * it: messages, unread marks, drafts, pins and personas. Most tests insert rows directly, call one
 * operation, and then compare what the list, the getters or plain SQL return.
 */
import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { createChat, getChatById, listChats, nameUnnamedChat, softDeleteChat, updateChatName } from './chats.ts'
import { getReflectionAttention, markReflectionAnswerUnseen } from './reflection-attention.ts'
import {
  createReflectionPersona,
  deleteReflectionPersona,
  listReflectionPersonas,
  resolveReflectionPersona,
  selectablePersonaIdOrDefault,
} from './reflection-personas.ts'
import { readNewChatDraft, readUnsentMessage, saveNewChatDraft, saveUnsentMessage } from './unsent-messages.ts'

useTestJournal()

/**
 * Takes a single digit only, because the zero before it is fixed.
 */
const at = (second: number) => `2026-01-01T10:00:0${second}.000Z`

test('lists each reflection with its last message and its unread reply', () => {
  // Created with rising times, so the list must return them in reverse: empty, excerpt, talk.
  const [talk, excerpt, empty] = [1, 2, 3].map((second) => addRow('chats', { updated_at: at(second) })) as [
    string,
    string,
    string,
  ]
  addRow('chats', { deleted_at: at(9) })
  // Messages share one time by default, so the larger id counts as the later message.
  const addMessage = (chat_id: string, id: string, content: string, more = {}) =>
    addRow('chat_messages', { chat_id, id, content, updated_at: at(1), ...more })
  addMessage(talk, 'a', 'smaller id')
  // Each emoji takes two UTF-16 units in JavaScript, but SQLite's substr counts it as one
  // character. The preview therefore holds 240 whole emoji, not 120.
  addMessage(talk, 'b', `${'🙂'.repeat(240)} and more`)
  // This and the next message are later than "b" but must be passed over, one for being blank and
  // one for being deleted.
  addMessage(talk, 'c', '  ')
  addMessage(talk, 'd', 'deleted', { deleted_at: at(2) })
  addMessage(excerpt, 'e', 'an entry', { message_kind: 'trigger' })
  markReflectionAnswerUnseen({ reflectionId: talk, assistantMessageId: 'a', createdAt: at(1) })
  // The second mark must replace the first. With two marks, the join in listChats would return
  // this reflection twice.
  markReflectionAnswerUnseen({ reflectionId: talk, assistantMessageId: 'b', createdAt: at(2) })
  expect(
    listChats().map(({ id, preview, unseen_assistant_message_id }) => [id, preview, unseen_assistant_message_id]),
  ).toEqual([
    [empty, null, null],
    [excerpt, null, null],
    [talk, '🙂'.repeat(240), 'b'],
  ])
})

test('creates a reflection with its first question, and clears the draft of that question', () => {
  saveNewChatDraft('Why?')
  // createChat clears the draft before it checks the prompt. The error rolls back the transaction,
  // so the draft must still be there and no reflection may exist.
  expect(() => createChat({ model: 'm', prompt: ' ' })).toThrow('A chat prompt is required')
  expect([readNewChatDraft(), listChats()]).toEqual(['Why?', []])
  const { chat, prompt } = createChat({ model: 'm', prompt: ' Why? ' })
  expect(chat).toMatchObject({ kind: 'reflection', name: null, persona_id: 'builtin:default', sync_status: 'dirty' })
  expect(prompt).toMatchObject({ chat_id: chat.id, role: 'user', content: 'Why?', model: 'm', sync_status: 'dirty' })
  expect([readNewChatDraft(), listChats().length]).toEqual(['', 1])
})

test('never replaces a name that the user has given with a suggested one', () => {
  const id = addRow('chats', { name: null })
  // A name of only white space, including line breaks, counts as no name, so the first suggestion
  // is accepted and the second refused.
  updateChatName(id, ' \n')
  expect([nameUnnamedChat(id, 'The lake'), nameUnnamedChat(id, 'Another')]).toEqual([true, false])
  expect(getChatById(id)?.name).toBe('The lake')
})

test('deletes a reflection with everything that belongs to it, once', () => {
  const chat_id = addRow('chats', {})
  const assistantMessageId = addRow('chat_messages', { chat_id, role: 'assistant' })
  addRow('pinned_items', { item_type: 'reflection', chat_id })
  markReflectionAnswerUnseen({ reflectionId: chat_id, assistantMessageId, createdAt: at(1) })
  // The second text replaces the first, as a reflection has one unsent message.
  for (const text of ['Half', 'Half a thought']) saveUnsentMessage({ reflection_id: chat_id, text })
  expect(readUnsentMessage(chat_id)).toBe('Half a thought')
  expect([softDeleteChat(chat_id), softDeleteChat(chat_id)]).toEqual([true, false])
  expect([getReflectionAttention(chat_id), readUnsentMessage(chat_id)]).toEqual([null, ''])
  for (const table of ['chats', 'chat_messages', 'pinned_items']) {
    // Counts rows that are still live or not marked for sync. Zero means that each row was kept as
    // a deleted one, ready to be pushed.
    const left = `select count(*) from ${table} where deleted_at is null or sync_status <> 'dirty'`
    expect(getDatabase().prepare(left).pluck().get(), table).toBe(0)
  }
  expect(() => updateChatName(chat_id, 'Late')).toThrow('Chat not found')
})

test('reflections use the default persona when their own is deleted or has no instructions', () => {
  const [beta] = ['beta', 'Alpha', 'alpha'].map((name) => createReflectionPersona({ name, instructions: 'Rhyme.' }).id)
  expect(listReflectionPersonas().map(({ name }) => name)).toEqual(['Alpha', 'alpha', 'beta'])
  const persona_id = beta as string
  // Two live reflections and one deleted one use the persona. The gap skips the second live one,
  // which only matters for the count.
  const [live, , deleted] = [{}, {}, { deleted_at: at(1) }].map((more) => addRow('chats', { persona_id, ...more }))
  expect(resolveReflectionPersona(persona_id)).toMatchObject({ name: 'beta', instructions: 'Rhyme.', builtIn: false })

  // Only the two live reflections are reset and counted; the deleted one keeps its old persona id.
  expect(deleteReflectionPersona(persona_id)).toEqual({ success: true, resetReflectionCount: 2 })
  expect(deleteReflectionPersona(persona_id)).toEqual({ success: false, resetReflectionCount: 0 })
  expect(getChatById(live as string)?.persona_id).toBe('builtin:default')
  expect(getDatabase().prepare('select persona_id from chats where id = ?').pluck().get(deleted)).toBe(persona_id)

  const blank = addRow('reflection_personas', { instructions: ' ' })
  expect([persona_id, blank, ''].map((id) => resolveReflectionPersona(id).name)).toEqual(Array(3).fill('Default'))
  // A persona without instructions can still be selected, although resolving it gives the default.
  // A deleted one can't be selected.
  expect([persona_id, blank, undefined].map(selectablePersonaIdOrDefault)).toEqual([
    'builtin:default',
    blank,
    'builtin:default',
  ])
})
