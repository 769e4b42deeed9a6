/** The requests that the HTTP server passes to the services of the backend, and their responses. */

import type { IncomingHttpHeaders } from 'node:http'
import type { RunSql } from './database.ts'

export interface BackendRequest {
  method: string
  /** The parts of the URL's path. Before a service gets the request, its prefix, such as "/auth/v1", is removed. */
  path: string[]
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
  claims: Claims
}

export type Claims =
  | { role: 'anon'; sub?: undefined; session_id?: undefined }
  | { role: 'authenticated'; sub: string; session_id: string; email: string; exp: number }

export interface BackendResponse {
  status?: number
  json?: unknown
  /** JSON text from PostgreSQL, which is sent unchanged. */
  jsonText?: string
  html?: string
  file?: { bytes: Uint8Array; type: string }
}

/** Throw this to respond with an error. It also undoes the current transaction. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    readonly body: Record<string, unknown>,
  ) {
    super(String(body.message ?? body.msg ?? 'Refused'))
    this.name = 'HttpError'
  }
}

/** Runs `work` in a transaction that has only the rights of the user who sent the request. */
export type TransactionAsCaller = <Result>(
  request: BackendRequest,
  work: (runSql: RunSql) => Promise<Result>,
) => Promise<Result>

type JsonObject = Record<string, unknown>

/** Parses a body that contains one JSON object or a list of them. Returns a list in both cases. */
export function parseJsonObjects(request: BackendRequest): JsonObject[] {
  try {
    const body: unknown = JSON.parse(request.body.toString('utf8'))
    const rows = Array.isArray(body) ? body : [body]
    if (rows.every((row) => typeof row === 'object' && row !== null)) return rows
  } catch {
    // The body isn't valid JSON. The error below is thrown.
  }
  throw new HttpError(400, { message: 'The body must hold JSON objects' })
}

export function parseJsonObject(request: BackendRequest): JsonObject {
  const [body, ...more] = parseJsonObjects(request)
  if (!body || more.length > 0) throw new HttpError(400, { message: 'The body must be one JSON object' })
  return body
}
