/**
 * Upgrades of the journal's data that need more than SQL. Each one runs once per journal file, when the journal is
 * unlocked.
 */

import type { LocalBackfillRow } from '#db/records/local-state.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { migrateMomentContentBeforeUnlock } from '../db-ops/moment-content-migration.ts'
import { backfillMomentSignificance, backfillMomentSignificanceScores } from '../db-ops/moment-significance.ts'
import { nextWriteTime } from '../db-ops/records.ts'

const log = createLogger('LocalBackfills')

interface LocalBackfill {
  /** Stored in the journal when the backfill is done. Never change it, or the backfill runs again. */
  id: string
  /** The oldest schema version that has the columns which the backfill needs. */
  minimumSchemaVersion: number
  run: () => unknown
}

const LOCAL_BACKFILLS: LocalBackfill[] = [
  { id: 'moment-analysis-progress-v1', minimumSchemaVersion: 35, run: resumeInterruptedAnalyses },
  { id: 'moment-significance-v1', minimumSchemaVersion: 17, run: backfillMomentSignificance },
  { id: 'moment-significance-score-v1', minimumSchemaVersion: 33, run: backfillMomentSignificanceScores },
  { id: 'moment-content-markdown-v1', minimumSchemaVersion: 17, run: migrateMomentContentBeforeUnlock },
]

const attemptedBackfills = new Set<string>()

/**
 * Runs all backfills that aren't done yet. If one fails, the error is logged, and the backfill is tried again after the
 * next start of the program.
 */
export async function runPendingLocalBackfills(userId: string, backfills = LOCAL_BACKFILLS): Promise<void> {
  const journal = getDatabase() // keep this connection, because another journal may be open when a backfill ends
  const schemaVersion = Number(journal.pragma('user_version', { simple: true }))
  const isDone = journal.prepare<[string]>('select 1 from local_backfills where id = ?')
  const markAsDone = journal.prepare<LocalBackfillRow>('insert into local_backfills values (@id, @completed_at)')
  for (const { id, minimumSchemaVersion, run } of backfills) {
    const attempt = `${userId}:${id}`
    const hasNeededColumns = schemaVersion >= minimumSchemaVersion
    if (!hasNeededColumns || attemptedBackfills.has(attempt)) continue
    attemptedBackfills.add(attempt)
    try {
      if (isDone.get(id)) continue
      await run()
      markAsDone.run({ id, completed_at: new Date().toISOString() })
      log.info('Local backfill completed', { backfillId: id })
      notifyChangeLogsWritten()
    } catch (error) {
      log.warn('Local backfill failed; it will retry after relaunch', { backfillId: id, error })
    }
  }
}

/**
 * Lets interrupted analyses continue after an update from an older version of the program. That version didn't store
 * how far each moment was analysed, so the migration has marked all moments as completely analysed.
 */
function resumeInterruptedAnalyses() {
  getDatabase()
    .prepare(`
      update moments set discovery_status = iif(discovery_done, 'done', 'pending'), linking_status = 'pending',
        updated_at = ?, sync_status = 'dirty'
      from analysis_checkpoints as checkpoint
      where checkpoint.entry_id = moments.entry_id and moments.deleted_at is null`)
    .run(nextWriteTime())
}
