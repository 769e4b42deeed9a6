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

export function jsonBody(request: Request): Record<string, unknown> {
  try {
    const body: unknown = JSON.parse(request.body.toString('utf8'))
    if (typeof body === 'object' && body !== null && !Array.isArray(body)) return body as Record<string, unknown>
  } catch {
    // Answered below, like any other body that is no object.
  }
  throw new Refusal(400, { code: 400, error_code: 'bad_json', msg: 'The body must be a JSON object' })
}
