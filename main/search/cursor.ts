/** A cursor marks the last result of a page. The window sends it back to request the next page. */

import { z } from 'zod'
import type { SearchPosition, SearchSort } from './request.ts'

const VERSION = 1

const cursorSchema = z.object({
  version: z.literal(VERSION),
  sort: z.string(),
  relevanceRank: z.number(),
  relevanceScore: z.number(),
  date: z.string(),
  kind: z.enum(['entry', 'moment', 'thread', 'reflection']),
  id: z.string(),
})

export function encodeSearchCursor(last: SearchPosition, sort: SearchSort): string {
  const { relevanceRank, relevanceScore, date, kind, id } = last
  const cursor = { version: VERSION, sort, relevanceRank, relevanceScore, date, kind, id }
  return Buffer.from(JSON.stringify(cursor)).toString('base64url')
}

export function decodeSearchCursor(text: string | null | undefined, sort: SearchSort): SearchPosition | null {
  if (!text) return null
  try {
    const {
      sort: cursorSort,
      version,
      ...position
    } = cursorSchema.parse(JSON.parse(Buffer.from(text, 'base64url').toString()))
    if (cursorSort === sort) return position
  } catch {
    // An invalid cursor is rejected below, like a cursor for another sort order.
  }
  throw new Error('Invalid search cursor')
}
