/** Repairs of a journal's data that need program code. Each runs once for a file, at the first unlock that finds it undone. */

import type { LocalBackfillRow } from '#db/records/local-state.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { migrateMomentContentBeforeUnlock } from '../db-ops/moment-content.ts'
import { backfillMomentSignificance, backfillMomentSignificanceScores } from '../db-ops/moment-significance.ts'
import { nextWriteTime } from '../db-ops/records.ts'

const log = createLogger('LocalBackfills')

interface LocalBackfill {
  /** Stored in every journal that has it done. */
  id: string
  /** Below it, the columns that it works on are not there yet. */
  minimumSchemaVersion: number
  run: () => unknown
}

const LOCAL_BACKFILLS: LocalBackfill[] = [
  { id: 'moment-analysis-progress-v1', minimumSchemaVersion: 35, run: resumeBrokenOffAnalyses },
  { id: 'moment-significance-v1', minimumSchemaVersion: 17, run: backfillMomentSignificance },
  { id: 'moment-significance-score-v1', minimumSchemaVersion: 33, run: backfillMomentSignificanceScores },
  { id: 'moment-content-markdown-v1', minimumSchemaVersion: 17, run: migrateMomentContentBeforeUnlock },
]

const attempted = new Set<string>()

/** Never fails the unlock. One that fails leaves its journal as it was, and is tried again in the next run of the program. */
export async function runPendingLocalBackfills(userId: string, backfills = LOCAL_BACKFILLS): Promise<void> {
  const journal = getDatabase() // another one may be open by the time that a backfill ends
  const schemaVersion = Number(journal.pragma('user_version', { simple: true }))
  const isDone = journal.prepare<[string]>('select 1 from local_backfills where id = ?')
  const setDone = journal.prepare<LocalBackfillRow>('insert into local_backfills values (@id, @completed_at)')
  for (const { id, minimumSchemaVersion, run } of backfills) {
    const attempt = `${userId}:${id}`
    if (schemaVersion < minimumSchemaVersion || attempted.has(attempt)) continue
    attempted.add(attempt)
    try {
      if (isDone.get(id)) continue
      await run()
      setDone.run({ id, completed_at: new Date().toISOString() })
      log.info('Local backfill completed', { backfillId: id })
      notifyChangeLogsWritten()
    } catch (error) {
      log.warn('Local backfill failed; it will retry after relaunch', { backfillId: id, error })
    }
  }
}

/** Moments of analyses that were broken off before their later stages had a status of their own. */
function resumeBrokenOffAnalyses() {
  getDatabase()
    .prepare(`
      update moments set discovery_status = iif(discovery_done, 'done', 'pending'), linking_status = 'pending',
        updated_at = ?, sync_status = 'dirty'
      from analysis_checkpoints as checkpoint
      where checkpoint.entry_id = moments.entry_id and moments.deleted_at is null`)
    .run(nextWriteTime())
}
