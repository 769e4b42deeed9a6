/**
 * Marks results of the AI as outdated after their source data has changed. Call these functions inside a transaction.
 * They don't notify sync or the windows, so the caller must do this after the commit.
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

/**
 * Deletes the summaries of threads during a pull. The threads keep their `updated_at`: if another device has renamed or
 * deleted one of them, that change is pulled next, and must not lose against this one.
 */
export function invalidateThreadSummariesDuringPull(threadIds: string[]): void {
  getDatabase()
    .prepare(`
      update threads set summary = null, sync_status = 'dirty'
      where deleted_at is null and id in (select value from json_each(?))`)
    .run(JSON.stringify(threadIds))
}

const NEXT_ENRICHMENT_SCOPE = "case enrichment_status when 'enriched' then 'anchors' else enrichment_scope end"

/**
 * Marks moments to be enriched again, which means that a model adds details to them. Call this after their relations to
 * threads have changed. A moment that was enriched before keeps its quotes and emotions: the model only updates the
 * scores of its relations and the links to threads in its text (the scope "anchors").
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
 * Marks a moment's search vector as outdated after sync has changed the moment's name or summary. This mark isn't
 * pushed, because it could replace the new vector that the other device has already created.
 */
export function invalidateMomentEmbedding(momentId: string): void {
  getDatabase()
    .prepare(`update moment_embeddings set status = 'stale', vector = null where moment_id = ? and deleted_at is null`)
    .run(momentId)
}
