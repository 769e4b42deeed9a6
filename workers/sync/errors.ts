/** Decides whether an error ends the whole cycle, stops one table, or concerns only one row. */

import { isTooMuchAtOnce } from '#services/backend/client.ts'
import { asErrorLike, FatalSyncError, getSyncIssue } from '#services/backend/errors.ts'

/** PostgREST's code for an invalid token. */
const INVALID_TOKEN = 'PGRST301'
const TOKEN_FAILURE = /jwt.*(expired|invalid)|invalid.*jwt|not authenticated|unauthorized/is
const CONNECTION_FAILURE =
  /failed to fetch|fetch failed|network|offline|econn|enotfound|eai_again|socket|time ?out|timed ?out|abort(ed|error)/i

/**
 * Whether an error of the backend ends the whole cycle. Without a connection or a valid token, nothing else can succeed
 * either. A request that was too large also counts, so callers should try it again with fewer rows first.
 */
export function isCycleFatalRemoteError(error: unknown): boolean {
  const { message, code } = getSyncIssue(error)
  const { status, name } = asErrorLike(error) as { status?: unknown; name?: unknown }
  return (
    error instanceof FatalSyncError ||
    isTooMuchAtOnce(error) ||
    status === 401 ||
    code === INVALID_TOKEN ||
    TOKEN_FAILURE.test(message) ||
    CONNECTION_FAILURE.test(`${typeof name === 'string' ? name : ''} ${message}`)
  )
}

/** Whether an error of the main process ends the whole cycle: it doesn't answer, or can't use the journal's file. */
export function isCycleFatalLocalError(error: unknown): boolean {
  const { message, code = '' } = getSyncIssue(error)
  return (
    /^\[WorkerIPC\]|disk image is malformed|database (is )?(not open|closed|locked)/i.test(message) ||
    /SQLITE_(BUSY|LOCKED|IOERR|CORRUPT|NOTADB|CANTOPEN|FULL|READONLY)/i.test(`${code} ${message}`)
  )
}

/** PostgreSQL's codes for an unknown column and an unknown table, and PostgREST's for an unknown column. */
const SCHEMA_CODES = ['42703', '42P01', 'PGRST204']

/** Whether the backend lacks a column or a table. It would then refuse every other row of the table as well. */
export function isSchemaSyncError(error: unknown): boolean {
  const { message, code = '' } = getSyncIssue(error)
  return (
    SCHEMA_CODES.includes(code) ||
    /(column|relation).*does not exist|schema cache.*column|could not find.*column/is.test(message)
  )
}

/** Whether an error comes from the backend's file storage, and not from this device's own checks of a file. */
export const isStorageError = (error: unknown) => /^Storage/.test(String((error as { name?: unknown } | null)?.name))
