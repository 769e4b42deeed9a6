import type { IncomingHttpHeaders } from 'node:http'
import type { Run } from './database.ts'

/** What the parts of the backend get to see of a request, and what they answer. */

export interface Request {
  method: string
  /** Cut at its slashes. A service sees only what follows its own prefix. */
  path: string[]
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
  claims: Claims
}

export type Claims =
  | { role: 'anon'; sub?: undefined; session_id?: undefined }
  | { role: 'authenticated'; sub: string; session_id: string; email: string; exp: number }

export interface Answer {
  status?: number
  /** Sent as JSON. */
  json?: unknown
  /** JSON that PostgreSQL has already written. */
  writtenJson?: string
  html?: string
  file?: { bytes: Uint8Array; type: string }
}

/** An answer that ends the request, and any open transaction with it. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly body: Record<string, unknown>,
  ) {
    super(String(body.message ?? body.msg ?? 'Refused'))
    this.name = 'Refusal'
  }
}

/** One transaction in which PostgreSQL's policies see who asks. */
export type AsCaller = <Result>(request: Request, work: (run: Run) => Promise<Result>) => Promise<Result>

type JsonObject = Record<string, unknown>

/** One object or a list of them. */
export function jsonRows(request: Request): JsonObject[] {
  try {
    const body: unknown = JSON.parse(request.body.toString('utf8'))
    const rows = Array.isArray(body) ? body : [body]
    if (rows.every((row) => typeof row === 'object' && row !== null)) return rows
  } catch {
    // Answered below, like any other body that holds no objects.
  }
  throw new Refusal(400, { message: 'The body must hold JSON objects' })
}

export function jsonBody(request: Request): JsonObject {
  const [body, ...more] = jsonRows(request)
  if (!body || more.length > 0) throw new Refusal(400, { message: 'The body must be one JSON object' })
  return body
}
