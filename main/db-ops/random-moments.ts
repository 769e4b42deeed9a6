/** Picks random moments from the past to show them to the user again. Significant moments are preferred. */

import type { ResurfacedMoment } from '#shared/moments.ts'
import { getDatabase } from '../db/connection.ts'
import { buildScopeSql } from './moment-search.ts'
import { MOMENT_SIGNIFICANCE_SCORE } from './moment-significance.ts'

export function getRandomResurfaceMoment(): ResurfacedMoment | null {
  return pickMoment('random()')
}

/**
 * Picks a random moment of a thread. Older moments are picked more often: their chance grows with their age in days.
 */
export function getRandomMomentByThreadId(threadId: string): ResurfacedMoment | null {
  // Remove the sign bit to get a positive number. `abs` would fail for the smallest integer, which has no positive
  // counterpart.
  const positiveRandom = '(random() & 9223372036854775807)'
  const ageInDays = `(max(julianday('now') - julianday(date), 0) + 1)`
  const oldMomentsMoreOften = `${ageInDays} * ${positiveRandom} desc`
  return pickMoment(oldMomentsMoreOften, threadId)
}

function pickMoment(orderSql: string, threadId?: string): ResurfacedMoment | null {
  const significantMoment = findFirstMoment(`and ${MOMENT_SIGNIFICANCE_SCORE} >= 1.0 / 3`, orderSql, threadId)
  return significantMoment ?? findFirstMoment('', orderSql, threadId) ?? null
}

function findFirstMoment(conditionSql: string, orderSql: string, threadId?: string): ResurfacedMoment | undefined {
  return getDatabase()
    .prepare<object, ResurfacedMoment>(`
      select id, name, summary, content, date, updated_at, entry_id, (
        select content from quotes where moment_id = moments.id and deleted_at is null and trim(content) <> ''
        order by random() limit 1
      ) as quote
      from moments where id = (
        select id from moments where ${buildScopeSql({ threadId })} ${conditionSql} order by ${orderSql} limit 1
      )`)
    .get({ threadId })
}
