import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { runPendingLocalBackfills } from './backfills.ts'

useTestJournal()

const done = () => getDatabase().prepare('select id from local_backfills order by rowid').pluck().all()

test('all repairs run once for a journal', async () => {
  const [brokenOff, whole] = ['2026-01-01', '2026-01-02'].map((date) => {
    const entry_id = addRow('entries', { entry_date: date })
    addRow('moments', { entry_id, date, significance: 'high', description: 'A walk' })
    return entry_id
  })
  const attempt_id = addRow('entry_analysis', { entry_id: brokenOff, status: 'running', version: 6 })
  addRow('analysis_checkpoints', {
    entry_id: brokenOff,
    attempt_id,
    entry_revision: '1',
    moment_ids: '[]',
    ready_at: 0,
  })
  await runPendingLocalBackfills('first user')
  expect(done()).toEqual([
    'moment-analysis-progress-v1',
    'moment-significance-v1',
    'moment-significance-score-v1',
    'moment-content-markdown-v1',
  ])
  const read = getDatabase()
    .prepare('select discovery_status, linking_status, significance_score, content from moments where entry_id = ?')
    .raw()
  expect(read.get(brokenOff)).toEqual(['pending', 'pending', 1, 'A walk'])
  expect(read.get(whole)).toEqual(['done', 'done', 1, 'A walk'])
})

test('a repair that fails keeps none of the others back, and waits for the next run of the program', async () => {
  const ran: string[] = []
  const backfill = (id: string, run = () => {}, minimumSchemaVersion = 1) => ({
    id,
    minimumSchemaVersion,
    run: () => {
      ran.push(id)
      run()
    },
  })
  const fail = () => {
    throw new Error('No')
  }
  const backfills = [backfill('fails', fail), backfill('works'), backfill('too new', undefined, 999)]
  await runPendingLocalBackfills('user', backfills)
  await runPendingLocalBackfills('user', backfills)
  expect(ran).toEqual(['fails', 'works'])
  expect(done()).toEqual(['works'])
  await runPendingLocalBackfills('another user', backfills)
  expect(ran).toEqual(['fails', 'works', 'fails'])
})
