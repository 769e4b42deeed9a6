import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { runPendingLocalBackfills } from './backfills.ts'

useTestJournal()

const getCompletedBackfills = () => getDatabase().prepare('select id from local_backfills order by rowid').pluck().all()

test('runs all backfills', async () => {
  const [interruptedEntryId, analysedEntryId] = ['2026-01-01', '2026-01-02'].map((date) => {
    const entry_id = addRow('entries', { entry_date: date })
    addRow('moments', { entry_id, date, significance: 'high', description: 'A walk' })
    return entry_id
  })
  const attempt_id = addRow('entry_analysis', { entry_id: interruptedEntryId, status: 'running', version: 6 })
  addRow('analysis_checkpoints', {
    entry_id: interruptedEntryId,
    attempt_id,
    entry_revision: '1',
    moment_ids: '[]',
    ready_at: 0,
  })
  await runPendingLocalBackfills('first user')
  expect(getCompletedBackfills()).toEqual([
    'moment-analysis-progress-v1',
    'moment-significance-v1',
    'moment-significance-score-v1',
    'moment-content-markdown-v1',
  ])
  const momentQuery = getDatabase()
    .prepare('select discovery_status, linking_status, significance_score, content from moments where entry_id = ?')
    .raw()
  expect(momentQuery.get(interruptedEntryId)).toEqual(['pending', 'pending', 1, 'A walk'])
  expect(momentQuery.get(analysedEntryId)).toEqual(['done', 'done', 1, 'A walk'])
})

test('runs each backfill once, and continues with the others if one fails', async () => {
  const startedIds: string[] = []
  const createBackfill = (id: string, run = () => {}, minimumSchemaVersion = 1) => ({
    id,
    minimumSchemaVersion,
    run: () => {
      startedIds.push(id)
      run()
    },
  })
  const fail = () => {
    throw new Error('No')
  }
  const backfills = [
    createBackfill('fails', fail),
    createBackfill('works'),
    createBackfill('needs a newer schema', undefined, 999),
  ]
  await runPendingLocalBackfills('user', backfills)
  await runPendingLocalBackfills('user', backfills)
  expect(startedIds).toEqual(['fails', 'works'])
  expect(getCompletedBackfills()).toEqual(['works'])
  await runPendingLocalBackfills('another user', backfills)
  expect(startedIds).toEqual(['fails', 'works', 'fails'])
})
