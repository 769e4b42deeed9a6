/** Moments that come back to the user by chance, those that mattered before any others. */

import type { ResurfacedMoment } from '#shared/moments.ts'
import { getDatabase } from '../db/connection.ts'
import { buildScopeSql } from './moment-search.ts'
import { MOMENT_SIGNIFICANCE_SCORE } from './moment-significance.ts'

export function getRandomResurfaceMoment(): ResurfacedMoment | null {
  return pickMoment('random()')
}

/** The older a moment, the likelier: in proportion to its age in days. */
export function getRandomMomentByThreadId(threadId: string): ResurfacedMoment | null {
  // Without its sign bit, since the smallest of all integers has no absolute value.
  const chance = '(random() & 9223372036854775807)'
  return pickMoment(`(max(julianday('now') - julianday(date), 0) + 1) * ${chance} desc`, threadId)
}

function pickMoment(order: string, threadId?: string): ResurfacedMoment | null {
  const pick = (preference: string) =>
    getDatabase()
      .prepare<object, ResurfacedMoment>(`
        select id, name, summary, content, date, updated_at, entry_id, (
          select content from quotes where moment_id = moments.id and deleted_at is null and trim(content) <> ''
          order by random() limit 1
        ) as quote
        from moments where id = (
          select id from moments where ${buildScopeSql({ threadId })} ${preference} order by ${order} limit 1
        )`)
      .get({ threadId })
  return pick(`and ${MOMENT_SIGNIFICANCE_SCORE} >= 1.0 / 3`) ?? pick('') ?? null
}
