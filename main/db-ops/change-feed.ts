/** The feed that triggers write: what changed in the journal, for the window to refresh exactly that. */

import type { ChangeLogRecord } from '#shared/change-log.ts'
import { getDatabase } from '../db/connection.ts'

/** The oldest changes that nobody has taken yet. Each is handed out once. */
export function consumeChangeMoments(limit = 500): ChangeLogRecord[] {
  return getDatabase().transaction(() => {
    const changes = getDatabase()
      .prepare<[number], ChangeLogRecord>(`
        select id, table_name, entity_id, entry_id, entry_date, moment_id, thread_id, action, created_at
        from change_logs where processed_at is null order by id limit ?`)
      .all(limit)
    const last = changes.at(-1)
    if (last) {
      getDatabase()
        .prepare('update change_logs set processed_at = ? where processed_at is null and id <= ?')
        .run(new Date().toISOString(), last.id)
    }
    return changes
  })()
}

/** A first sync, or a new analysis of ten years, leaves a hundred thousand. To delete them at once would take half a second. */
const FORGOTTEN_AT_ONCE = 5000

/** Forgets the oldest changes among those that were taken longer ago than this. Answers how many. */
export function pruneProcessedChangeMoments(olderThanMinutes = 1440): number {
  const before = new Date(Date.now() - olderThanMinutes * 60_000).toISOString()
  return getDatabase()
    .prepare(`
      delete from change_logs where id in (
        select id from change_logs where processed_at < ? order by processed_at limit ${FORGOTTEN_AT_ONCE}
      )`)
    .run(before).changes
}
