/*
 * Checks the two upkeep jobs of the database: merging the segments of the full-text index, and
 * copying the write-ahead log into the main file. Each test creates the backlog with ordinary
 * writes and measures it before and after the job.
 */
import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { checkpointLongWal, mergeIndexSegments } from './database-maintenance.ts'

useTestJournal()

test('merges the segments of many small writes, and still finds every word', () => {
  const words = Array.from({ length: 200 }, (_, number) => `word${number}`)
  const entry_id = addRow('entries', {})
  for (const word of words) addRow('moments', { entry_id, name: word })
  const countSegments = getDatabase().prepare<[], number>('select count(distinct segid) from moments_fts_idx').pluck()
  expect(countSegments.get()).toBeGreaterThan(100)

  // Each call does one step and tells whether to go on. The limit makes a merge that never
  // finishes fail instead of hang.
  for (let steps = 0; mergeIndexSegments(); steps++) expect(steps).toBeLessThan(1000)

  expect(countSegments.get()).toBeLessThan(32)
  const find = getDatabase()
    .prepare<[string], number>('select count(*) from moments_fts where moments_fts match ?')
    .pluck()
  expect(words.filter((word) => find.get(word) !== 1)).toEqual([])
  // This FTS5 command throws if the index is inconsistent.
  getDatabase().exec("insert into moments_fts (moments_fts) values ('integrity-check')")
})

test('copies a long write-ahead log into the database, but not a short one', () => {
  const countPagesToCopy = () => {
    // Reports the log's state without copying pages, so measuring doesn't change the result.
    const [{ log, checkpointed }] = getDatabase().pragma('wal_checkpoint(noop)') as [
      { log: number; checkpointed: number },
    ]
    return log - checkpointed
  }
  checkpointLongWal()
  addRow('entries', {})
  checkpointLongWal()
  expect(countPagesToCopy()).toBeGreaterThan(0)

  // About 600,000 characters, enough to fill more than 100 pages.
  addRow('entries', { entry_date: '2026-01-02', content: 'A long day. '.repeat(50_000) })
  expect(countPagesToCopy()).toBeGreaterThan(100)
  checkpointLongWal()
  expect(countPagesToCopy()).toBe(0)
})
