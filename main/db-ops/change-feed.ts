/**
 * Reads and cleans up the change log, which is the table `change_logs`. Database triggers add a row to it for each
 * change in the journal. The window reads these rows to refresh only what has changed.
 */

import type { ChangeLogRecord } from '#shared/change-log.ts'
import { getDatabase } from '../db/connection.ts'

/**
 * Returns the oldest unread changes, and marks them as read. "Change moments" is an old name for these changes. They
 * have nothing to do with the moments of the journal.
 */
export function consumeChangeMoments(limit = 500): ChangeLogRecord[] {
  return getDatabase().transaction(() => {
    const changes = getDatabase()
      .prepare<[number], ChangeLogRecord>(`
        select id, table_name, entity_id, entry_id, entry_date, moment_id, thread_id, action, created_at
        from change_logs where processed_at is null order by id limit ?`)
      .all(limit)
    const lastChange = changes.at(-1)
    if (lastChange) {
      getDatabase()
        .prepare('update change_logs set processed_at = ? where processed_at is null and id <= ?')
        .run(new Date().toISOString(), lastChange.id)
    }
    return changes
  })()
}

/**
 * The maximum number of change log rows that one call deletes. A first sync, or a new analysis of ten years, leaves
 * about 100,000 rows. Deleting all of them at once would block the main process for half a second.
 */
const MAX_DELETED_AT_ONCE = 5000

/**
 * Deletes change log rows that were read more than `olderThanMinutes` ago, at most `MAX_DELETED_AT_ONCE` of them,
 * beginning with the oldest. Returns the number of deleted rows.
 */
export function pruneProcessedChangeMoments(olderThanMinutes = 1440): number {
  const readBefore = new Date(Date.now() - olderThanMinutes * 60_000).toISOString()
  return getDatabase()
    .prepare(`
      delete from change_logs where id in (
        select id from change_logs where processed_at < ? order by processed_at limit ${MAX_DELETED_AT_ONCE}
      )`)
    .run(readBefore).changes
}
