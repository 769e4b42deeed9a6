import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ChapterDocument } from '#shared/chapter-document.ts'
import type { SynthesisSourceData } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { backfillLegacyMonthlySyntheses } from './chapter-upkeep.ts'
import { getSynthesis, getSynthesisId, getSynthesisState, upsertSynthesis } from './chapters.ts'

useTestJournal()

const period = { kind: 'month', key: '2026-03' } as const
const june = new Date('2026-06-10T12:00:00Z')

const document = (title: string): ChapterDocument => ({
  version: 1,
  title,
  summary: 'A month.',
  scenes: [
    {
      type: 'narrative',
      title,
      paragraphs: ['It rained.'],
      sourceMomentIds: ['a'],
      pullQuote: null,
      timeline: null,
    },
  ],
})
const sourceData = { version: 1, period } as SynthesisSourceData
const write = (title: string, at: Date, former = getSynthesis(period)) =>
  upsertSynthesis(
    'ann',
    period,
    { document: document(title), sourceData, citations: null, promptVersion: 16, model: 'm' },
    { at, former },
  )

test.each<[string, (day: string) => void, string]>([
  ['nothing else', () => {}, 'missing'],
  ['a day whose analysis failed', (entry_id) => addRow('entry_analysis', { entry_id, status: 'failed' }), 'missing'],
  ['a day that waits for its analysis', () => {}, 'no_analyzed_entries'],
  [
    'a day that is still written',
    (id) => getDatabase().exec(`update entries set is_finished = 0 where id = '${id}'`),
    'no_analyzed_entries',
  ],
  [
    'a day that was emptied',
    (id) => getDatabase().exec(`update entries set is_finished = 0, content = null where id = '${id}'`),
    'missing',
  ],
])('a month with a told day and %s', (what, change, expected) => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
  addRow('entry_analysis', { entry_id, status: 'done' })
  addRow('moments', { entry_id, date: '2026-03-01' })
  if (what !== 'nothing else') change(addRow('entries', { entry_date: '2026-03-31', content: '[]', is_finished: true }))
  const state = getSynthesisState(period, june)
  expect(state.kind === 'unavailable' ? state.reason : state.kind).toBe(expected)
  expect(getSynthesisState(period, new Date(2026, 2, 31))).toMatchObject({ reason: 'current_or_future_month' })
})

test('a rewritten chapter is newer than the former one, whatever the clock says, and keeps its galleries', () => {
  write('March', june)
  const former = getSynthesis(period)
  expect(former).toMatchObject({ id: getSynthesisId('ann', period), updated_at: june.toISOString(), is_stale: false })
  const gallery = { layout: 'auto', images: [] } as const
  const edited = { ...document('March'), galleryEdits: [{ id: 'e', title: 'March', sourceMomentIds: ['a'], gallery }] }
  getDatabase().prepare('update syntheses set content = ?, is_stale = 1').run(JSON.stringify(edited))

  write('March again', new Date('2026-06-01'))
  const { content = '', ...stored } = getSynthesis(period) ?? {}
  expect(stored).toMatchObject({ id: former?.id, is_stale: false, updated_at: '2026-06-10T12:00:00.001Z' })
  expect(JSON.parse(content)).toMatchObject({ title: 'March again', galleryEdits: edited.galleryEdits })
  expect(JSON.parse(content).scenes[0].galleryEditId).toBe('e')

  getDatabase().exec("update syntheses set deleted_at = 'now'")
  write('March once more', june)
  expect(getSynthesis(period)?.id).toBe(former?.id)
})

test('a chapter that arrives while a model writes one of its own stays, unless its month has changed since', () => {
  write('March', june)
  getDatabase().exec('update syntheses set is_stale = 1')
  const begun = getSynthesis(period)
  const arrived = { content: JSON.stringify(document('From elsewhere')), generated_at: '2026-06-09T12:00:00.000Z' }
  getDatabase()
    .prepare('update syntheses set content = @content, generated_at = @generated_at, is_stale = 0')
    .run(arrived)
  expect(write('March again', june, begun)).toBe(false)
  expect(getSynthesis(period)).toMatchObject(arrived)

  getDatabase().exec('update syntheses set is_stale = 1')
  expect(write('March again', june, begun)).toBe(true)
})

test('chapters of the earlier format are taken over once, and never in place of a newer one', () => {
  write('March', june)
  const legacy = { prompt_version: 1, model: 'm', generated_at: '', is_stale: false, content: '# A month' }
  for (const month_key of ['2026-02', '2026-03']) addRow('monthly_syntheses', { month_key, ...legacy })
  expect([backfillLegacyMonthlySyntheses('ann'), backfillLegacyMonthlySyntheses('ann')]).toEqual([1, 0])
  expect(getSynthesis({ kind: 'month', key: '2026-02' })).toMatchObject({ is_stale: true, coverage_end: '2026-02-28' })
  expect(JSON.parse(getSynthesis(period)?.content ?? '')).toMatchObject({ title: 'March' })
})
