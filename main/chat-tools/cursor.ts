/** Where the next page of a moment search begins. It belongs to one search and is refused with any other. */
interface MomentSearchRequest {
  query: string | null
  from: string | null
  to: string | null
  threadId: string | null
  retrieval: string | null
  order: string
  mode: string
}

const VERSION = 3

const write = (request: MomentSearchRequest, offset: number) => JSON.stringify({ version: VERSION, ...request, offset })

export function encodeMomentCursor(request: MomentSearchRequest, offset: number): string {
  return Buffer.from(write(request, offset)).toString('base64url')
}

export function decodeMomentCursor(cursor: string, request: MomentSearchRequest): number {
  const written = Buffer.from(cursor, 'base64url').toString()
  const offset = readOffset(written)
  if (offset >= 0 && written === write(request, offset)) return offset
  throw new Error('find_moments cursor does not match the query, scope, retrieval, ordering, and mode')
}

function readOffset(written: string): number {
  try {
    return Number(JSON.parse(written)?.offset)
  } catch {
    throw new Error('Invalid find_moments cursor')
  }
}
