import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { blockJsonToMarkdown } from '#shared/markdown/block-markdown.ts'
import { getDatabase } from '../db/connection.ts'
import { convertLegacyMomentDescription } from './legacy-description-conversion.ts'
import { migrateMomentContentBeforeUnlock, migratePulledMomentContent } from './moment-content-migration.ts'

const DELETED_AT = '2026-01-01T00:00:00.000Z'

useTestJournal()

const text = (text: string, styles = {}) => ({ type: 'text', text, styles })
const paragraph = (content: unknown, children: unknown[] = []) => ({ type: 'paragraph', props: {}, content, children })
const image = { type: 'image', props: { url: 'orvale-attachment:x' }, children: [] }
const imageWithText = { ...image, children: [paragraph([text('Under it')]), image] }

test.each([
  ['no blocks', [], ''],
  ['only an image', [image], ''],
  ['text below an image', [imageWithText, paragraph([text('Below')])], 'Under it\n\nBelow'],
  ['bold text', [paragraph([text('A '), text('bold', { bold: true }), text(' day')])], 'A **bold** day'],
  [
    'an image in a list',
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
    'a block of an unknown type',
    [null, { type: 'song', content: [text('A')], children: [paragraph([text('B')])] }],
    'A\n\nB',
  ],
  ['a table without rows', [{ type: 'table' }, paragraph([text('A')], [paragraph([text('B')])])], 'A\nB'],
])('converts blocks to Markdown: %s', (_case, blocks, markdown) => {
  expect(blockJsonToMarkdown(JSON.stringify(blocks))).toBe(markdown)
})

const threadOrigin = 'https://thread.orvale.invalid'

test.each([
  ['plain text', '  A walk [in the rain  ', 'A walk [in the rain'],
  ['incomplete JSON', '[{"type": "paragraph", "content": [', null],
  ['JSON without blocks', '{"a": 1}', '{"a": 1}'],
  [
    'links to threads',
    JSON.stringify([
      paragraph([
        { type: 'link', href: `${threadOrigin}/?id=a\\&id=b`, content: [text('Running')] },
        text(' & '),
        { type: 'link', href: 'https://example.org/?a\\&b', content: [text('more')] },
      ]),
    ]),
    `[Running](${threadOrigin}/?id=a&id=b) & [more](https://example.org/?a\\\\&b)`,
  ],
])('converts an old description: %s', (_case, description, markdown) => {
  expect(convertLegacyMomentDescription(description)).toBe(markdown)
})

test('converts all older moments in batches, and keeps a text that was written during the migration', async () => {
  const entry_id = addRow('entries', {})
  const addMoment = (moment: object) => addRow('moments', { entry_id, ...moment })
  for (let n = 0; n < 5; n++) addMoment({ description: `Day ${n}` })
  addMoment({ description: '[{"type": ' })
  addMoment({ description: 'Old', content: 'New' })
  addMoment({ description: 'Deleted', deleted_at: DELETED_AT })
  const changedMeanwhile = addMoment({ id: 'zz', description: 'Old text' })
  getDatabase().exec('delete from change_logs')

  const migration = migrateMomentContentBeforeUnlock(3)
  getDatabase().prepare("update moments set content = 'Newer text' where id = ?").run(changedMeanwhile)
  expect(await migration).toMatchObject({ converted: 5, skipped: 1, failed: 1, batches: 2 })
  const readColumn = (sql: string) => getDatabase().prepare(sql).pluck().all()
  expect(readColumn('select content from moments order by content')).toEqual([
    null,
    null,
    ...[0, 1, 2, 3, 4].map((n) => `Day ${n}`),
    'New',
    'Newer text',
  ])
  expect(readColumn("select count(*) from moments where sync_status = 'dirty'")).toEqual([5])
  expect(readColumn('select count(*) from change_logs')).toEqual([5])
})

test('does not overwrite a text that arrives during the conversion', async () => {
  const id = addRow('moments', {
    entry_id: addRow('entries', {}),
    description: JSON.stringify([paragraph([text('Old')])]),
  })
  const conversion = migratePulledMomentContent(['', id, id])
  getDatabase().prepare("update moments set content = 'New' where id = ?").run(id)
  expect(await conversion).toEqual({ converted: 0, failed: 0 })
  expect(getDatabase().prepare('select content, sync_status from moments').raw().get()).toEqual(['New', 'synced'])
})
