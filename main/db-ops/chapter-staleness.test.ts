/*
 * Checks which months are reported when days change, and that a repeated call neither updates nor
 * logs a chapter again.
 */
import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'

useTestJournal()

test('marks the chapter of a completed month as stale once, when a day changes', () => {
  const addChapter = (period_key: string) =>
    addRow('syntheses', {
      period_kind: 'month',
      period_key,
      content: '',
      prompt_version: 1,
      model: 'm',
      generated_at: '',
      is_stale: false,
    })
  const [march] = [addChapter('2026-03'), addChapter('2026-04'), addChapter('2026-05')]
  // With 15 May as the current time, May isn't completed and is left out, and "2026-13" is no
  // month. The two March days count once. February is returned although it has no chapter, while
  // April's chapter stays untouched because none of its days changed.
  const markStale = () =>
    markSynthesesStaleForEntryDatesInTransaction(
      ['2026-03-01', '2026-03-31', '2026-02-01', '2026-05-02', '2026-13-01'],
      '2026-05-15T12:00:00.000Z',
    )
  const completedMonths = ['2026-03', '2026-02'].map((key) => ({ kind: 'month', key }))
  expect([markStale(), markStale()]).toEqual([completedMonths, completedMonths])
  expect(getDatabase().prepare('select id from syntheses where is_stale = 1').pluck().all()).toEqual([march])
  expect(getDatabase().prepare('select table_name, entity_id from change_logs').raw().all()).toEqual([
    ['syntheses', march],
  ])
})
