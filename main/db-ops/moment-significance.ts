/**
 * Converts the significance of older moments. First this was a number (`importance`), then a category (`significance`),
 * and now it is a score (`significance_score`).
 */

import type { MomentRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import { LEGACY_SIGNIFICANCE_SCORES, normalizeMomentSignificance } from '#shared/memory-vocabulary.ts'
import { getDatabase } from '../db/connection.ts'
import { nextWriteTime } from './records.ts'

const log = createLogger('DB:Moments')

const CATEGORY_SCORE = `case moments.significance ${Object.entries(LEGACY_SIGNIFICANCE_SCORES)
  .map(([category, score]) => `when '${category}' then ${score}`)
  .join(' ')} end`

/** SQL expression for the score of a moment. If no score is stored, it is derived from the category. */
export const MOMENT_SIGNIFICANCE_SCORE = `coalesce(moments.significance_score, ${CATEGORY_SCORE})`

/**
 * Sets the significance category of moments that are older than these categories, and returns the number of changed
 * moments. Skips moments that a model hasn't assessed yet (`not_enriched`), because it will set their category.
 */
export function backfillMomentSignificance(): number {
  const momentsWithoutCategory = getDatabase()
    .prepare<[], Pick<MomentRow, 'id' | 'legacy_importance'>>(`
      select id, importance as legacy_importance from moments
      where significance not in ('low', 'medium', 'high')
        or (significance is null and enrichment_status <> 'not_enriched')`)
    .all()
  if (momentsWithoutCategory.length === 0) return 0
  const now = nextWriteTime()
  const setCategory = getDatabase().prepare(`
    update moments set significance = ?, updated_at = ?, sync_status = 'dirty' where id = ?`)
  getDatabase().transaction(() => {
    for (const { id, legacy_importance } of momentsWithoutCategory) {
      setCategory.run(normalizeMomentSignificance(legacy_importance), now, id)
    }
  })()
  log.info('Moment significance backfilled', { count: momentsWithoutCategory.length })
  return momentsWithoutCategory.length
}

/** Sets the significance score of moments that only have a category, and returns the number of changed moments. */
export function backfillMomentSignificanceScores(): number {
  return getDatabase()
    .prepare(`
      update moments set significance_score = ${CATEGORY_SCORE}, updated_at = ?, sync_status = 'dirty'
      where significance_score is null and significance in ('low', 'medium', 'high')`)
    .run(nextWriteTime()).changes
}
