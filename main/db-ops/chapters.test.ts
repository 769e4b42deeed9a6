/*
 * Runs the chapter functions against a test journal. The cases cover how a month's state follows
 * from its days, what a rewrite keeps from the previous chapter, when a write is refused, and how
 * chapters of the earlier format are copied. Most of them store a chapter through `writeChapter`
 * and then change its row with plain SQL, to imitate an edit, a deletion or a sync.
 */
import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { ChapterDocument } from '#shared/chapter-document.ts'
import type { SynthesisSourceData } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { backfillLegacyMonthlySyntheses } from './chapter-maintenance.ts'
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
/**
 * `former` is read at the time of the call, so by default the stored chapter counts as already
 * known and the write isn't refused. Pass an older one to imitate a chapter that arrived during
 * the writing.
 */
const writeChapter = (title: string, at: Date, former = getSynthesis(period)) =>
  upsertSynthesis(
    'ann',
    period,
    { document: document(title), sourceData, citations: null, promptVersion: 16, model: 'm' },
    { at, former },
  )

// "missing" means that the month could have a chapter but none is stored. "no_analyzed_entries"
// means that the second day still holds it back.
test.each<[string, (day: string) => void, string]>([
  ['no other day', () => {}, 'missing'],
  ['a day whose analysis failed', (entry_id) => addRow('entry_analysis', { entry_id, status: 'failed' }), 'missing'],
  ['a day that is not analysed yet', () => {}, 'no_analyzed_entries'],
  [
    'an unfinished day',
    (id) => getDatabase().exec(`update entries set is_finished = 0 where id = '${id}'`),
    'no_analyzed_entries',
  ],
  [
    'a day whose text was deleted',
    (id) => getDatabase().exec(`update entries set is_finished = 0, content = null where id = '${id}'`),
    'missing',
  ],
  [
    'a day that can not be decrypted',
    (id) => getDatabase().exec(`insert into unreadable_fields values ('entries', '${id}', 'content')`),
    'missing',
  ],
])('the chapter of a month with an analysed day and %s', (otherDay, change, expected) => {
  // This analysed day with a moment is in each case; without it the state would be "no_moments"
  // whatever the other day is like.
  const entry_id = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
  addRow('entry_analysis', { entry_id, status: 'done' })
  addRow('moments', { entry_id, date: '2026-03-01' })
  if (otherDay !== 'no other day')
    change(addRow('entries', { entry_date: '2026-03-31', content: '[]', is_finished: true }))
  const state = getSynthesisState(period, june)
  expect(state.kind === 'unavailable' ? state.reason : state.kind).toBe(expected)
  // Months count from 0 here, so this is 31 March in local time: a month isn't completed on its
  // own last day.
  expect(getSynthesisState(period, new Date(2026, 2, 31))).toMatchObject({ reason: 'current_or_future_month' })
})

test('a new version of a chapter gets a later time, even if the clock is behind, and keeps the galleries', () => {
  writeChapter('March', june)
  const former = getSynthesis(period)
  expect(former).toMatchObject({ id: getSynthesisId('ann', period), updated_at: june.toISOString(), is_stale: false })
  const gallery = { layout: 'auto', images: [] } as const
  const edited = { ...document('March'), galleryEdits: [{ id: 'e', title: 'March', sourceMomentIds: ['a'], gallery }] }
  // Leaves `updated_at` at 10 June, which the next write has to exceed.
  getDatabase().prepare('update syntheses set content = ?, is_stale = 1').run(JSON.stringify(edited))

  // 1 June lies before the stored 10 June, 12:00:00.000, so the write time becomes one millisecond
  // after the stored one.
  writeChapter('March again', new Date('2026-06-01'))
  const { content = '', ...stored } = getSynthesis(period) ?? {}
  expect(stored).toMatchObject({ id: former?.id, is_stale: false, updated_at: '2026-06-10T12:00:00.001Z' })
  expect(JSON.parse(content)).toMatchObject({ title: 'March again', galleryEdits: edited.galleryEdits })
  expect(JSON.parse(content).scenes[0].galleryEditId).toBe('e')

  // `getSynthesis` no longer finds the deleted row, but the id computed from user and month is the
  // same, so the row is revived instead of inserted twice.
  getDatabase().exec("update syntheses set deleted_at = 'now'")
  writeChapter('March once more', june)
  expect(getSynthesis(period)?.id).toBe(former?.id)
})

test('never replaces a chapter that another device has just written, unless its month has changed since', () => {
  writeChapter('March', june)
  getDatabase().exec('update syntheses set is_stale = 1')
  const chapterAtStart = getSynthesis(period)
  // Its `generated_at` is earlier than that of the chapter at the start. It still counts as
  // changed, because the times are only compared for equality.
  const pulledChapter = {
    content: JSON.stringify(document('From elsewhere')),
    generated_at: '2026-06-09T12:00:00.000Z',
  }
  getDatabase()
    .prepare('update syntheses set content = @content, generated_at = @generated_at, is_stale = 0')
    .run(pulledChapter)
  expect(writeChapter('March again', june, chapterAtStart)).toBe(false)
  expect(getSynthesis(period)).toMatchObject(pulledChapter)

  // The times still differ, but a stale chapter may be replaced.
  getDatabase().exec('update syntheses set is_stale = 1')
  expect(writeChapter('March again', june, chapterAtStart)).toBe(true)
})

test('copies chapters of the earlier format once, and never over a newer chapter', () => {
  writeChapter('March', june)
  const legacy = { prompt_version: 1, model: 'm', generated_at: '', is_stale: false, content: '# A month' }
  for (const month_key of ['2026-02', '2026-03']) addRow('monthly_syntheses', { month_key, ...legacy })
  // The first call copies only February, since March has a chapter. The second finds February's
  // copy and returns 0.
  expect([backfillLegacyMonthlySyntheses('ann'), backfillLegacyMonthlySyntheses('ann')]).toEqual([1, 0])
  expect(getSynthesis({ kind: 'month', key: '2026-02' })).toMatchObject({ is_stale: true, coverage_end: '2026-02-28' })
  expect(JSON.parse(getSynthesis(period)?.content ?? '')).toMatchObject({ title: 'March' })
})
