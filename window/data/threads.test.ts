import { expect, test } from 'vitest'
import { parseMentionDate, sortThreadBrowseRows, type ThreadBrowseRow } from './threads.ts'

const row = (name: string | null, relationCount: number, latestMention?: string): ThreadBrowseRow => ({
  id: name ?? 'nameless',
  name,
  type: 'WORK',
  relationCount,
  latestMentionAt: parseMentionDate(latestMention),
  activity: { fromDate: '2025-01-01', toDate: '2025-12-30', weeklyCounts: [] },
})

test('threads come by how much and how lately they were written about, then by name', () => {
  const rows = [
    row('Zoo', 1),
    row(null, 1),
    row('beta', 1, '2025-03-05'),
    row('Ångström', 1, '2025-03-05'),
    row('Late', 1, '2025-03-06T08:00:00Z'),
    row('Much', 9),
  ]
  const names = sortThreadBrowseRows(rows).map(({ name }) => name)
  expect(names).toEqual(['Much', 'Late', 'Ångström', 'beta', null, 'Zoo'])
})

test.each([
  ['2024-03-05', new Date(2024, 2, 5, 12)],
  ['2024-03-05T23:30:00.000Z', new Date(Date.UTC(2024, 2, 5, 23, 30))],
  ['2024-02-31', null],
  ['soon', null],
  ['Tomorrow', null],
])('a mention at %j', (value, date) => {
  expect(parseMentionDate(value)).toEqual(date)
})
