/**
 * The arguments of a moment search. The cursor for the next page contains them, so that it can't be used for a
 * different search.
 */
export interface MomentSearchRequest {
  query: string | null
  from: string | null
  to: string | null
  threadId: string | null
  retrieval: string | null
  order: string
  mode: string
}

const VERSION = 3

const serializeCursor = (request: MomentSearchRequest, offset: number) =>
  JSON.stringify({ version: VERSION, ...request, offset })

export function encodeMomentCursor(request: MomentSearchRequest, offset: number): string {
  return Buffer.from(serializeCursor(request, offset)).toString('base64url')
}

export function decodeMomentCursor(cursor: string, request: MomentSearchRequest): number {
  const cursorJson = Buffer.from(cursor, 'base64url').toString()
  const offset = parseOffset(cursorJson)
  const belongsToRequest = cursorJson === serializeCursor(request, offset)
  if (belongsToRequest && offset >= 0) return offset
  throw new Error('find_moments cursor does not match the query, scope, retrieval, ordering, and mode')
}

function parseOffset(cursorJson: string): number {
  try {
    return Number(JSON.parse(cursorJson)?.offset)
  } catch {
    throw new Error('Invalid find_moments cursor')
  }
}
