/** A cursor marks the last result of a page. The window sends it back to request the next page. */

import { z } from 'zod'
import type { SearchPosition, SearchSort } from './request.ts'

/**
 * Raise this when the meaning of a field changes, so that older cursors are rejected and not
 * misread.
 */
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

/**
 * The sort is stored too, because a position has a meaning only in the order it was taken from.
 */
export function encodeSearchCursor(last: SearchPosition, sort: SearchSort): string {
  const { relevanceRank, relevanceScore, date, kind, id } = last
  const cursor = { version: VERSION, sort, relevanceRank, relevanceScore, date, kind, id }
  return Buffer.from(JSON.stringify(cursor)).toString('base64url')
}

export function decodeSearchCursor(text: string | null | undefined, sort: SearchSort): SearchPosition | null {
  if (!text) return null
  const cursor = parseCursor(text)
  // If the cursor is unreadable, `cursor?.sort` is undefined, so this one check rejects both a
  // broken cursor and one from another sort.
  if (cursor?.sort !== sort) throw new Error('Invalid search cursor')
  const { relevanceRank, relevanceScore, date, kind, id } = cursor
  return { relevanceRank, relevanceScore, date, kind, id }
}

function parseCursor(text: string): z.infer<typeof cursorSchema> | null {
  try {
    // Decoding skips invalid characters without throwing, so bad input fails in `JSON.parse` or
    // the schema.
    const json = Buffer.from(text, 'base64url').toString()
    return cursorSchema.parse(JSON.parse(json))
  } catch {
    return null
  }
}
