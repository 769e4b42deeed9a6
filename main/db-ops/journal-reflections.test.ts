import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getOldestJournalReflectionDate, listJournalReflections } from './journal-reflections.ts'

useTestJournal()
beforeAll(() => void vi.stubEnv('TZ', 'America/New_York'))
afterAll(() => void vi.unstubAllEnvs())

const list = (from: string, to = from) =>
  listJournalReflections(from, to).map(({ date, excerpt, excerptSource }) => [date, excerpt, excerptSource])

test('a reflection stands on each of its local days, by the first question of that day', () => {
  const [chat_id, other] = [addRow('chats', { name: 'The lake' }), addRow('chats', {})]
  const say = (updated_at: string, content: string, more = {}) =>
    addRow('chat_messages', { chat_id, content, updated_at, ...more })
  // New York puts its clocks forward on March 8.
  say('2026-03-08T04:59:59.999Z', 'the evening before')
  say('2026-03-08T05:00:00.000Z', 'an early answer', { role: 'assistant' })
  const excerpt = '<focused_writing>"*a walk*"</focused_writing><full_entry_background>""</full_entry_background>'
  say('2026-03-08T06:00:00.000Z', excerpt, { message_kind: 'trigger', chat_id: other })
  say('2026-03-08T07:00:00.000Z', ' \t\n')
  say('2026-03-08T13:00:00.000Z', `**${'a'.repeat(241)}**`, { sync_status: 'dirty' })
  say('2026-03-08T14:00:00.000Z', 'a later question')
  say('2026-03-09T03:59:59.999Z', 'a late answer', { role: 'assistant', chat_id: other })
  say('2026-03-09T04:00:00.000Z', 'the next day', { role: 'assistant' })
  say('2025-01-01T04:00:00.000Z', 'of a deleted one', { chat_id: addRow('chats', { deleted_at: '2026' }) })

  expect(list('2026-03-08')).toEqual([
    ['2026-03-08', 'a walk', 'entry'],
    ['2026-03-08', `${'a'.repeat(239)}…`, 'message'],
  ])
  expect(list('2026-03-07', '2026-03-09').map(([date]) => date)).toEqual([
    '2026-03-07',
    '2026-03-08',
    '2026-03-08',
    '2026-03-09',
  ])
  expect(list('2026-03-09')).toEqual([['2026-03-09', 'the next day', 'assistant']])
  expect(getOldestJournalReflectionDate()).toBe('2026-03-07')
})
