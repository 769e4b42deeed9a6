import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { blockJsonToMarkdown } from '#shared/markdown/block-markdown.ts'
import { getDatabase } from '../db/connection.ts'
import { convertLegacyMomentDescription } from './legacy-description-conversion.ts'
import { migrateMomentContentBeforeUnlock, migratePulledMomentContent } from './moment-content.ts'

const GONE = '2026-01-01T00:00:00.000Z'

useTestJournal()

const text = (text: string, styles = {}) => ({ type: 'text', text, styles })
const paragraph = (content: unknown, children: unknown[] = []) => ({ type: 'paragraph', props: {}, content, children })
const image = { type: 'image', props: { url: 'orvale-attachment:x' }, children: [] }
const imageWithWords = { ...image, children: [paragraph([text('Under it')]), image] }

test.each([
  ['no blocks', [], ''],
  ['only an image', [image], ''],
  ['words under an image', [imageWithWords, paragraph([text('Below')])], 'Under it\n\nBelow'],
  ['words in bold', [paragraph([text('A '), text('bold', { bold: true }), text(' day')])], 'A **bold** day'],
  [
    'an image within a list',
    [
      {
        type: 'bulletListItem',
        content: [text('One')],
        children: [image, { type: 'bulletListItem', content: [text('Two')] }],
      },
    ],
    '* One\n  * Two',
  ],
  [
    'a block that the editor does not know',
    [null, { type: 'song', content: [text('A')], children: [paragraph([text('B')])] }],
    'A\n\nB',
  ],
  ['a table without rows', [{ type: 'table' }, paragraph([text('A')], [paragraph([text('B')])])], 'A\nB'],
])('%s in Markdown', (_case, blocks, markdown) => {
  expect(blockJsonToMarkdown(JSON.stringify(blocks))).toBe(markdown)
})

const thread = 'https://thread.orvale.invalid'

test.each([
  ['plain words', '  A walk [in the rain  ', 'A walk [in the rain'],
  ['blocks that broke off', '[{"type": "paragraph", "content": [', null],
  ['JSON that is no blocks', '{"a": 1}', '{"a": 1}'],
  [
    'links to threads',
    JSON.stringify([
      paragraph([
        { type: 'link', href: `${thread}/?id=a\\&id=b`, content: [text('Running')] },
        text(' & '),
        { type: 'link', href: 'https://example.org/?a\\&b', content: [text('more')] },
      ]),
    ]),
    `[Running](${thread}/?id=a&id=b) & [more](https://example.org/?a\\\\&b)`,
  ],
])('a description from earlier: %s', (_case, description, markdown) => {
  expect(convertLegacyMomentDescription(description)).toBe(markdown)
})

test('every moment from earlier is tried once, and what was written meanwhile stays', async () => {
  const entry_id = addRow('entries', {})
  const add = (moment: object) => addRow('moments', { entry_id, ...moment })
  for (let n = 0; n < 5; n++) add({ description: `Day ${n}` })
  add({ description: '[{"type": ' })
  add({ description: 'Old', content: 'New' })
  add({ description: 'Deleted', deleted_at: GONE })
  const later = add({ id: 'zz', description: 'Old words' })
  getDatabase().exec('delete from change_logs')

  const migration = migrateMomentContentBeforeUnlock(3)
  getDatabase().prepare("update moments set content = 'Newer words' where id = ?").run(later)
  expect(await migration).toMatchObject({ converted: 5, skipped: 1, failed: 1, batches: 2 })
  const read = (sql: string) => getDatabase().prepare(sql).pluck().all()
  expect(read('select content from moments order by content')).toEqual([
    null,
    null,
    ...[0, 1, 2, 3, 4].map((n) => `Day ${n}`),
    'New',
    'Newer words',
  ])
  expect(read("select count(*) from moments where sync_status = 'dirty'")).toEqual([5])
  expect(read('select count(*) from change_logs')).toEqual([5])
})

test('text that arrives during its conversion is not overwritten', async () => {
  const id = addRow('moments', {
    entry_id: addRow('entries', {}),
    description: JSON.stringify([paragraph([text('Old')])]),
  })
  const conversion = migratePulledMomentContent(['', id, id])
  getDatabase().prepare("update moments set content = 'New' where id = ?").run(id)
  expect(await conversion).toEqual({ converted: 0, failed: 0 })
  expect(getDatabase().prepare('select content, sync_status from moments').raw().get()).toEqual(['New', 'synced'])
})
