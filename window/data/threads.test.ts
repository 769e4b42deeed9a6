import { expect, test } from 'vitest'
import { parseMentionDate, sortThreadBrowseRows, type ThreadBrowseRow } from './threads.ts'

const createRow = (name: string | null, relationCount: number, latestMention?: string): ThreadBrowseRow => ({
  id: name ?? 'unnamed',
  name,
  type: 'WORK',
  relationCount,
  latestMentionAt: parseMentionDate(latestMention),
  activity: { fromDate: '2025-01-01', toDate: '2025-12-30', weeklyCounts: [] },
})

test('sorts threads by their number of moments, then by their latest mention, then by name', () => {
  const rows = [
    createRow('Zoo', 1),
    createRow(null, 1),
    createRow('beta', 1, '2025-03-05'),
    createRow('Ångström', 1, '2025-03-05'),
    createRow('Late', 1, '2025-03-06T08:00:00Z'),
    createRow('Much', 9),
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
])('parses %j as the time of a mention', (value, date) => {
  expect(parseMentionDate(value)).toEqual(date)
})
