/** Pages of moments, newest first. A page begins after the last one of the page before, whatever was added since. */

import type { DayKey } from '#shared/day-key.ts'

const DEFAULT_PAGE_SIZE = 20

/** To follow `where`, bound to `parseDateIdCursor`. */
export const AFTER_CURSOR = '(moments.date, moments.id) < (@cursorDate, @cursorId)'

interface DateIdCursor {
  cursorDate: DayKey
  cursorId: string
}

/** What is no cursor leads to the first page. */
export function parseDateIdCursor(cursor: string | null | undefined): DateIdCursor | null {
  const [cursorDate, cursorId] = cursor?.split('|') ?? []
  return cursorDate && cursorId ? { cursorDate, cursorId } : null
}

export function pageSize(limit: number | undefined): number {
  return limit && limit > 0 ? limit : DEFAULT_PAGE_SIZE
}

/** Takes one row more than the page has, which tells whether another page follows. */
export function sliceAndBuildCursor<Row extends { id: string; date: DayKey }>(rows: Row[], limit: number) {
  const items = rows.slice(0, limit)
  const last = items.at(-1)
  return { items, nextCursor: last && rows.length > limit ? `${last.date}|${last.id}` : null }
}
