import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getOldestJournalReflectionDate, listJournalReflections } from './journal-reflections.ts'

useTestJournal()
beforeAll(() => void vi.stubEnv('TZ', 'America/New_York'))
afterAll(() => void vi.unstubAllEnvs())

const listExcerpts = (from: string, to = from) =>
  listJournalReflections(from, to).map(({ date, excerpt, excerptSource }) => [date, excerpt, excerptSource])

test('lists a reflection on each local day on which it continued, with the first question of that day', () => {
  const [chat_id, otherChatId] = [addRow('chats', { name: 'The lake' }), addRow('chats', {})]
  const addMessage = (updated_at: string, content: string, more = {}) =>
    addRow('chat_messages', { chat_id, content, updated_at, ...more })
  // In New York, daylight saving time begins on this day, which has 23 hours.
  addMessage('2026-03-08T04:59:59.999Z', 'the evening before')
  addMessage('2026-03-08T05:00:00.000Z', 'an early reply', { role: 'assistant' })
  const excerpt = '<focused_writing>"*a walk*"</focused_writing><full_entry_background>""</full_entry_background>'
  addMessage('2026-03-08T06:00:00.000Z', excerpt, { message_kind: 'trigger', chat_id: otherChatId })
  addMessage('2026-03-08T07:00:00.000Z', ' \t\n')
  addMessage('2026-03-08T13:00:00.000Z', `**${'a'.repeat(241)}**`, { sync_status: 'dirty' })
  addMessage('2026-03-08T14:00:00.000Z', 'a later question')
  addMessage('2026-03-09T03:59:59.999Z', 'a late reply', { role: 'assistant', chat_id: otherChatId })
  addMessage('2026-03-09T04:00:00.000Z', 'the next day', { role: 'assistant' })
  addMessage('2025-01-01T04:00:00.000Z', 'in a deleted reflection', {
    chat_id: addRow('chats', { deleted_at: '2026' }),
  })

  expect(listExcerpts('2026-03-08')).toEqual([
    ['2026-03-08', 'a walk', 'entry'],
    ['2026-03-08', `${'a'.repeat(239)}…`, 'message'],
  ])
  expect(listExcerpts('2026-03-07', '2026-03-09').map(([date]) => date)).toEqual([
    '2026-03-07',
    '2026-03-08',
    '2026-03-08',
    '2026-03-09',
  ])
  expect(listExcerpts('2026-03-09')).toEqual([['2026-03-09', 'the next day', 'assistant']])
  expect(getOldestJournalReflectionDate()).toBe('2026-03-07')
})
