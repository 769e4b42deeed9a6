/** How much a moment matters. Once that was a number, then one of three categories, and now it is a score. */

import type { MomentRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import { LEGACY_SIGNIFICANCE_SCORES, normalizeMomentSignificance } from '#shared/memory-vocabulary.ts'
import { getDatabase } from '../db/connection.ts'
import { nextWriteTime } from './records.ts'

const log = createLogger('DB:Moments')

const SCORE_OF_CATEGORY = `case moments.significance ${Object.entries(LEGACY_SIGNIFICANCE_SCORES)
  .map(([category, score]) => `when '${category}' then ${score}`)
  .join(' ')} end`

/** To select: the stored score, or that of the category. */
export const MOMENT_SIGNIFICANCE_SCORE = `coalesce(moments.significance_score, ${SCORE_OF_CATEGORY})`

/** Gives moments from before the categories theirs. One that still waits for its enrichment gets it there. */
export function backfillMomentSignificance(): number {
  const lacking = getDatabase()
    .prepare<[], Pick<MomentRow, 'id' | 'legacy_importance'>>(`
      select id, importance as legacy_importance from moments
      where significance not in ('low', 'medium', 'high')
        or (significance is null and enrichment_status <> 'not_enriched')`)
    .all()
  if (lacking.length === 0) return 0
  const now = nextWriteTime()
  const setCategory = getDatabase().prepare(`
    update moments set significance = ?, updated_at = ?, sync_status = 'dirty' where id = ?`)
  getDatabase().transaction(() => {
    for (const { id, legacy_importance } of lacking) {
      setCategory.run(normalizeMomentSignificance(legacy_importance), now, id)
    }
  })()
  log.info('Moment significance backfilled', { count: lacking.length })
  return lacking.length
}

/** Gives moments from before the scores theirs. */
export function backfillMomentSignificanceScores(): number {
  return getDatabase()
    .prepare(`
      update moments set significance_score = ${SCORE_OF_CATEGORY}, updated_at = ?, sync_status = 'dirty'
      where significance_score is null and significance in ('low', 'medium', 'high')`)
    .run(nextWriteTime()).changes
}
