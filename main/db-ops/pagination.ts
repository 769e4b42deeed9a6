/**
 * Splits lists of moments into pages, newest first. A cursor names the last moment of a page, and the next page begins
 * after it. So new moments don't shift the pages.
 */

import type { DayKey } from '#shared/day-key.ts'

const DEFAULT_PAGE_SIZE = 20

/**
 * SQL condition for the moments that follow a cursor in a list with the newest moment first. Its named parameters are
 * the result of `parseDateIdCursor`.
 */
export const IS_AFTER_CURSOR = '(moments.date, moments.id) < (@cursorDate, @cursorId)'

interface DateIdCursor {
  cursorDate: DayKey
  cursorId: string
}

/** Returns null if the cursor is missing or invalid. The caller then returns the first page. */
export function parseDateIdCursor(cursor: string | null | undefined): DateIdCursor | null {
  const [cursorDate, cursorId] = cursor?.split('|') ?? []
  return cursorDate && cursorId ? { cursorDate, cursorId } : null
}

export function pageSizeOrDefault(limit: number | undefined): number {
  return limit && limit > 0 ? limit : DEFAULT_PAGE_SIZE
}

/**
 * Returns the items of a page and the cursor of the next page. The cursor is null on the last page. `rows` should
 * contain one row more than `limit`, because the extra row shows that another page follows.
 */
export function sliceAndBuildCursor<Row extends { id: string; date: DayKey }>(rows: Row[], limit: number) {
  const items = rows.slice(0, limit)
  const lastItem = items.at(-1)
  const hasNextPage = rows.length > limit
  return { items, nextCursor: lastItem && hasNextPage ? encodeDateIdCursor(lastItem.date, lastItem.id) : null }
}

const encodeDateIdCursor = (date: DayKey, id: string) => `${date}|${id}`
