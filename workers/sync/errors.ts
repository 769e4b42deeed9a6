/** Decides whether an error ends the whole cycle, stops one table, or concerns only one row. */

import { shouldRetryWithFewerRows } from '#services/backend/client.ts'
import { asErrorLike, FatalSyncError, getSyncIssue } from '#services/backend/errors.ts'

/**
 * Returns whether an error of the backend ends the whole cycle. Without a connection or a valid token, no other request
 * can succeed either. A request that was too slow or too large also ends the cycle, so callers should first try it
 * again with fewer rows.
 */
export function isCycleFatalRemoteError(error: unknown): boolean {
  const wasTooSlowOrTooLarge = shouldRetryWithFewerRows(error)
  return error instanceof FatalSyncError || wasTooSlowOrTooLarge || isTokenError(error) || isConnectionError(error)
}

/** PostgREST's code for an invalid token. */
const INVALID_TOKEN = 'PGRST301'
const TOKEN_FAILURE = /jwt.*(expired|invalid)|invalid.*jwt|not authenticated|unauthorized/is

function isTokenError(error: unknown): boolean {
  const { message, code } = getSyncIssue(error)
  const { status } = asErrorLike(error) as { status?: unknown }
  return status === 401 || code === INVALID_TOKEN || TOKEN_FAILURE.test(message)
}

const CONNECTION_FAILURE =
  /failed to fetch|fetch failed|network|offline|econn|enotfound|eai_again|socket|time ?out|timed ?out|abort(ed|error)/i

function isConnectionError(error: unknown): boolean {
  const { name } = asErrorLike(error) as { name?: unknown }
  return CONNECTION_FAILURE.test(`${typeof name === 'string' ? name : ''} ${getSyncIssue(error).message}`)
}

/** Matches the error that `journal-client.ts` throws if the main process doesn't respond in time. */
const NO_RESPONSE = /^\[WorkerIPC\]/i
const DATABASE_UNUSABLE = /disk image is malformed|database (is )?(not open|closed|locked)/i
const SQLITE_UNUSABLE = /SQLITE_(BUSY|LOCKED|IOERR|CORRUPT|NOTADB|CANTOPEN|FULL|READONLY)/i

/** Returns whether the main process doesn't respond or can't use the database. Either ends the whole cycle. */
export function isCycleFatalLocalError(error: unknown): boolean {
  const { message, code = '' } = getSyncIssue(error)
  return NO_RESPONSE.test(message) || DATABASE_UNUSABLE.test(message) || SQLITE_UNUSABLE.test(`${code} ${message}`)
}

/** PostgreSQL's codes for an unknown column and an unknown table, and PostgREST's for an unknown column. */
const SCHEMA_CODES = ['42703', '42P01', 'PGRST204']
const SCHEMA_FAILURE = /(column|relation).*does not exist|schema cache.*column|could not find.*column/is

/** Returns whether the backend lacks a column or a table. It would then refuse all other rows of the table as well. */
export function isSchemaSyncError(error: unknown): boolean {
  const { message, code = '' } = getSyncIssue(error)
  return SCHEMA_CODES.includes(code) || SCHEMA_FAILURE.test(message)
}

/** Returns whether an error comes from the backend's file storage, and not from this device's own checks of a file. */
export const isStorageError = (error: unknown) => /^Storage/.test(String((error as { name?: unknown } | null)?.name))
