/** How far a failure reaches: the whole cycle, one table or one row. */

import { isTooMuchAtOnce } from '#services/backend/client.ts'
import { asErrorLike, FatalSyncError, getSyncIssue } from '#services/backend/errors.ts'

/**
 * Without a connection or a valid token nothing else of this cycle can succeed either, nor where a single row is too much.
 * Whoever can ask for fewer rows does so first.
 */
export function isCycleFatalRemoteError(error: unknown): boolean {
  const { message, code } = getSyncIssue(error)
  const { status, name } = asErrorLike(error) as { status?: unknown; name?: unknown }
  return (
    error instanceof FatalSyncError ||
    isTooMuchAtOnce(error) ||
    status === 401 ||
    code === 'PGRST301' ||
    /jwt.*(expired|invalid)|invalid.*jwt|not authenticated|unauthorized/is.test(message) ||
    /failed to fetch|fetch failed|network|offline|econn|enotfound|eai_again|socket|time ?out|timed ?out|abort(ed|error)/i.test(
      `${typeof name === 'string' ? name : ''} ${message}`,
    )
  )
}

/** The main process is gone, or its file can't be written. */
export function isCycleFatalLocalError(error: unknown): boolean {
  const { message, code = '' } = getSyncIssue(error)
  return (
    /^\[WorkerIPC\]|disk image is malformed|database (is )?(not open|closed|locked)/i.test(message) ||
    /SQLITE_(BUSY|LOCKED|IOERR|CORRUPT|NOTADB|CANTOPEN|FULL|READONLY)/i.test(`${code} ${message}`)
  )
}

/** The backend lacks a column or table, so every other row would be refused as well. */
export function isSchemaSyncError(error: unknown): boolean {
  const { message, code = '' } = getSyncIssue(error)
  return (
    ['42703', '42P01', 'PGRST204'].includes(code) ||
    /(column|relation).*does not exist|schema cache.*column|could not find.*column/is.test(message)
  )
}

/** Said by the backend's file store, and not by what this device found out about a file. */
export const isStorageError = (error: unknown) => /^Storage/.test(String((error as { name?: unknown } | null)?.name))
