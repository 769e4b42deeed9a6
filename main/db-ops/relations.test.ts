import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteAttachmentLinksByEntryId } from './attachment-links.ts'
import { createQuotesForMoment, softDeleteQuotesByMomentIds } from './quotes.ts'
import { deleteRelationsByMomentId, getAllRelations, getResolvedRelationsByEntryId } from './relations.ts'

const EARLIER = '2026-01-01T00:00:00.000Z'
const NOW = '2026-03-03T00:00:00.000Z'

useTestJournal()

test('queues a moment once for the analysis when its relations are deleted', () => {
  const entry_id = addRow('entries', {})
  const moment_id = addRow('moments', { entry_id, enrichment_status: 'enriched' })
  const deletedMoment = addRow('moments', { entry_id, deleted_at: EARLIER })
  const threads = ['Running', 'The garden'].map((name) => addRow('threads', { name }))
  for (const thread_id of threads) addRow('relations', { entry_id, moment_id, thread_id })
  addRow('relations', { entry_id, moment_id: deletedMoment, thread_id: String(threads[0]) })
  addRow('entry_attachments', { entry_id, storage_key: 'a', analysis_status: 'analyzed' })
  const readQueueState = () => ({
    moments: getDatabase()
      .prepare('select enrichment_scope, enrichment_revision from moments order by deleted_at')
      .raw()
      .all(),
    images: getDatabase().prepare('select analysis_status, analysis_revision from entry_attachments').raw().all(),
  })

  expect(deleteRelationsByMomentId(moment_id, NOW)).toBe(2)
  expect(deleteRelationsByMomentId(moment_id, NOW)).toBe(0)
  expect(getAllRelations()).toEqual([{ entry_id, thread_id: threads[0], moment_id: deletedMoment }])
  const queuedOnce = {
    moments: [
      ['anchors', 1],
      ['all', 0],
    ],
    images: [['not_analyzed', 1]],
  }
  expect(readQueueState()).toEqual(queuedOnce)

  deleteRelationsByMomentId(deletedMoment, NOW)
  expect(readQueueState()).toEqual({ ...queuedOnce, images: [['not_analyzed', 2]] })
})

test('lists a relation to a deleted thread without the name of the thread', () => {
  const entry_id = addRow('entries', {})
  const moment_id = addRow('moments', { entry_id, name: 'A run' })
  const addRelatedThread = (name: string, deleted_at: string | null, updated_at: string) => {
    const thread_id = addRow('threads', { name, type: 'HEALTH', deleted_at })
    addRow('relations', { entry_id, moment_id, thread_id, updated_at })
  }
  addRelatedThread('Old', EARLIER, EARLIER)
  addRelatedThread('Running', null, NOW)
  expect(getResolvedRelationsByEntryId(entry_id)).toMatchObject([
    { moment_name: 'A run', thread_name: 'Running', thread_type: 'HEALTH' },
    { moment_name: 'A run', thread_name: null, thread_type: null },
  ])
})

test('deletes the quotes of a moment and the image links of an entry', () => {
  const entry_id = addRow('entries', {})
  const momentId = addRow('moments', { entry_id })
  const thread_id = addRow('threads', {})
  expect(createQuotesForMoment({ momentId, contents: [], updatedAt: NOW })).toEqual([])
  expect(createQuotesForMoment({ momentId, contents: ['One', 'Two'], updatedAt: NOW })).toHaveLength(2)
  expect(softDeleteQuotesByMomentIds([momentId], NOW)).toBe(2)

  for (const deleted_at of [null, EARLIER]) {
    const attachment_id = addRow('entry_attachments', { entry_id, storage_key: String(deleted_at), deleted_at })
    addRow('moment_attachments', { moment_id: momentId, attachment_id })
    addRow('thread_attachments', { thread_id, attachment_id })
  }
  expect(softDeleteAttachmentLinksByEntryId(entry_id, NOW)).toBe(4)
})
