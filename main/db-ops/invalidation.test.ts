import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import {
  invalidateEntryThreadSummaries,
  invalidateMomentRelations,
  softDeleteMomentEmbeddings,
} from './invalidation.ts'

const NOW = '2030-01-01T00:00:00.000Z'

useTestJournal()

test('marks everything that was made from a changed moment as outdated, and nothing else', () => {
  const entry_id = addRow('entries', { entry_date: '2026-03-01' })
  const [enriched, fresh] = [
    addRow('moments', { entry_id, enrichment_status: 'enriched', enrichment_scope: 'all' }),
    addRow('moments', { entry_id, enrichment_status: 'not_enriched', enrichment_scope: 'all' }),
  ]
  addRow('moments', { enrichment_status: 'enriched', entry_id })
  addRow('entry_attachments', { entry_id, storage_key: 'k', analysis_status: 'analyzed' })
  const [near, gone] = ['near', 'gone', 'far'].map((summary) => addRow('threads', { summary }))
  addRow('relations', { entry_id, moment_id: enriched, thread_id: near })
  addRow('relations', { entry_id, moment_id: enriched, thread_id: gone, deleted_at: NOW })
  addRow('moment_embeddings', { moment_id: enriched, status: 'ready', vector: new Uint8Array(768 * 4) })

  invalidateMomentRelations([enriched, fresh], NOW)
  invalidateEntryThreadSummaries(entry_id, NOW)
  softDeleteMomentEmbeddings([enriched], NOW)

  const readDirtyRows = (table: string, columns: string) =>
    getDatabase()
      .prepare(`select ${columns} from ${table} where sync_status = 'dirty' and updated_at = ?`)
      .raw()
      .all(NOW)
  expect(readDirtyRows('moments', 'id, enrichment_status, enrichment_scope, enrichment_revision').sort()).toEqual(
    [
      [enriched, 'not_enriched', 'anchors', 1],
      [fresh, 'not_enriched', 'all', 1],
    ].sort(),
  )
  expect(readDirtyRows('entry_attachments', 'analysis_status, analysis_revision')).toEqual([['not_analyzed', 1]])
  expect(readDirtyRows('threads', 'id, summary')).toEqual([[near, null]])
  expect(readDirtyRows('moment_embeddings', 'status, vector, deleted_at')).toEqual([['stale', null, NOW]])
})
