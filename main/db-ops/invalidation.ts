/**
 * Marks results of the AI as outdated when the data that they were made from changes. Call these functions inside a
 * transaction. They don't notify sync or the windows, so the caller has to do this after the commit.
 */

import { getDatabase } from '../db/connection.ts'

/**
 * Deletes the summaries of an entry's threads, so that they are written again. Call this before deleting the entry's
 * relations.
 */
export function invalidateEntryThreadSummaries(entryId: string, now: string): void {
  invalidateThreadSummariesWhere('entry_id', entryId, now)
}

/** Deletes the summaries of a moment's threads, so that they are written again. */
export function invalidateMomentThreadSummaries(momentId: string, now: string): void {
  invalidateThreadSummariesWhere('moment_id', momentId, now)
}

function invalidateThreadSummariesWhere(column: 'entry_id' | 'moment_id', id: string, now: string): void {
  getDatabase()
    .prepare(`
      update threads set summary = null, updated_at = ?, sync_status = 'dirty'
      where deleted_at is null and id in (select thread_id from relations where ${column} = ? and deleted_at is null)`)
    .run(now, id)
}

/** SQL for the new `enrichment_scope` of a moment that has to be enriched again. */
const NEXT_ENRICHMENT_SCOPE = "case enrichment_status when 'enriched' then 'anchors' else enrichment_scope end"

/**
 * Marks moments to be enriched again, which means that a model adds links to threads, scores and quotes. Call this
 * after their relations to threads have changed. Moments that were enriched before only get new links to threads and
 * new scores for their relations (the scope "anchors").
 */
export function invalidateMomentRelations(momentIds: string[], now: string): void {
  const ids = JSON.stringify(momentIds)
  getDatabase()
    .prepare(`
      update moments set
        enrichment_scope = ${NEXT_ENRICHMENT_SCOPE},
        enrichment_status = 'not_enriched', enrichment_revision = enrichment_revision + 1,
        updated_at = ?, sync_status = 'dirty'
      where id in (select value from json_each(?)) and deleted_at is null`)
    .run(now, ids)
  const entryIds = getDatabase()
    .prepare<[string], string>('select distinct entry_id from moments where id in (select value from json_each(?))')
    .pluck()
    .all(ids)
  invalidateEntryImages(entryIds, now)
}

export function invalidateEntryImages(entryIds: string[], now: string): void {
  getDatabase()
    .prepare(`
      update entry_attachments set
        analysis_status = 'not_analyzed', analysis_revision = analysis_revision + 1, updated_at = ?, sync_status = 'dirty'
      where entry_id in (select value from json_each(?)) and deleted_at is null`)
    .run(now, JSON.stringify(entryIds))
}

export function softDeleteMomentEmbeddings(momentIds: string[], now: string): void {
  getDatabase()
    .prepare(`
      update moment_embeddings set
        status = 'stale', vector = null, deleted_at = @now, updated_at = @now, sync_status = 'dirty'
      where moment_id in (select value from json_each(@ids)) and deleted_at is null`)
    .run({ now, ids: JSON.stringify(momentIds) })
}

/**
 * Marks a moment's search vector as outdated, after sync has changed the moment's name or summary. The row isn't marked
 * as changed on this device, because the new vector may arrive from the other device a moment later.
 */
export function invalidateMomentEmbedding(momentId: string): void {
  getDatabase()
    .prepare(`update moment_embeddings set status = 'stale', vector = null where moment_id = ? and deleted_at is null`)
    .run(momentId)
}
