import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { normalizeEntryReflectionAnchorContext, parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import {
  createEntryReflection,
  listEntryReflections,
  softDeleteEntryReflection,
  softDeleteEntryReflectionsByEntryId,
} from './entry-reflections.ts'

const EARLIER = '2026-01-01T00:00:00.000Z'

useTestJournal()

const countLiveRows = (table: string) =>
  getDatabase().prepare(`select count(*) from ${table} where deleted_at is null`).pluck().get()

test('creates a reflection with its first question, but only for an existing entry', () => {
  const entryId = addRow('entries', {})
  const { reflection, promptMessageId } = createEntryReflection({ entryId, model: 'm', prompt: ' Why? ' })
  expect(reflection).toMatchObject({ entry_id: entryId, persona_id: 'builtin:default', journal_memory_enabled: true })
  expect(
    getDatabase().prepare('select chat_id, role, content from chat_messages where id = ?').raw().get(promptMessageId),
  ).toEqual([reflection.id, 'user', 'Why?'])
  addRow('chats', { entry_id: entryId, created_at: EARLIER, anchor_context: '{"version": 4}' })
  expect(listEntryReflections(entryId).map(({ id, anchor_context }) => [id === reflection.id, anchor_context])).toEqual(
    [
      [true, null],
      [false, null],
    ],
  )

  expect(() => createEntryReflection({ entryId, model: 'm', prompt: ' ' })).toThrow('A chat prompt is required')
  const onDeletedEntry = {
    entryId: addRow('entries', { entry_date: '2026-01-02', deleted_at: EARLIER }),
    model: 'm',
    prompt: 'Why?',
  }
  expect(() => createEntryReflection(onDeletedEntry)).toThrow('Journal entry not found')
  expect(countLiveRows('chats')).toBe(2)
})

test('deletes a reflection with its messages, pin and unread mark, but only if it belongs to an entry', () => {
  const entryId = addRow('entries', {})
  const [first, second] = ['One', 'Two'].map((prompt) => {
    const { reflection, promptMessageId } = createEntryReflection({ entryId, model: 'm', prompt })
    addRow('pinned_items', { item_type: 'reflection', chat_id: reflection.id })
    const mark = { reflection_id: reflection.id, assistant_message_id: promptMessageId, created_at: EARLIER }
    addRow('reflection_attention_state', mark)
    return reflection.id
  }) as [string, string]
  expect([first, first, addRow('chats', {})].map(softDeleteEntryReflection)).toEqual([true, false, false])
  expect(countLiveRows('chat_messages')).toBe(1)
  expect(softDeleteEntryReflectionsByEntryId(entryId, EARLIER)).toBe(1)
  expect([countLiveRows('chats'), countLiveRows('chat_messages'), countLiveRows('pinned_items')]).toEqual([1, 0, 0])
  expect(getDatabase().prepare('select * from reflection_attention_state').all()).toEqual([])
  expect(listEntryReflections(entryId).map(({ id }) => id)).not.toContain(second)
})

test('reads the place in the entry where a reflection began from each stored format', () => {
  const first = { anchorBlockId: 'a', excerpt: 'x', entryRevision: 'r', focusBlockIds: [], blockFingerprints: [] }
  const later = { startBlockId: 'a', endBlockId: 'b', focusBlockIds: ['a'], documentBlockIds: ['a', 'b'] }
  const second = { ...later, excerpt: 'x', focusedMarkdown: '*x*', entryRevision: 'r' }
  const blockFingerprints = [{ id: 'a', fingerprint: 'f' }]
  expect(normalizeEntryReflectionAnchorContext({ version: 1, ...first, blockFingerprints })).toEqual({
    version: 1,
    startBlockId: 'a',
    endBlockId: 'a',
    focusBlockIds: [],
    documentBlockIds: ['a'],
    blockFingerprints,
    excerpt: 'x',
    focusedMarkdown: 'x',
    entryRevision: 'r',
  })
  const withoutFingerprints = { version: 2, ...second, blockFingerprints: [] }
  expect(normalizeEntryReflectionAnchorContext({ version: 2, ...second, blockFingerprints })).toEqual(
    withoutFingerprints,
  )
  const whole = { version: 3, ...second, blockFingerprints }
  expect(normalizeEntryReflectionAnchorContext({ ...whole, more: 1 })).toEqual(whole)
  for (const unreadable of [null, 'x', { ...whole, version: 4 }, { ...whole, excerpt: 1 }, { version: 3, ...second }]) {
    expect(normalizeEntryReflectionAnchorContext(unreadable)).toBeNull()
  }
})

test('reads the entry from the first message of older reflections', () => {
  const elements = `<focused_writing>\n"a \\u003cb\\u003e"\n</focused_writing> and
    <full_entry_background>"all of it"</full_entry_background>`
  const read = { focusedMarkdown: 'a <b>', fullMarkdown: 'all of it' }
  const parse = parseEntryReflectionTriggerContent
  expect(parse(`My entry for 2026-03-01.\r\n${elements}`)).toEqual({ entryDate: '2026-03-01', ...read })
  expect(parse(`My entry for 2026-03-01 is here\n${elements}`)).toEqual({ entryDate: null, ...read })
  expect(parse(elements.replace('full_entry', 'half_entry'))).toBeNull()
  expect(parse(elements.replace('"all of it"', '7'))).toBeNull()
})
