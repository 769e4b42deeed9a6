/** Converts the errors of the backend, its client library and the sync worker to a common form. */

export interface SyncIssue {
  message: string
  code?: string
}

/** Thrown to end the whole sync cycle, and not only the work on one table. */
export class FatalSyncError extends Error {
  override readonly name = 'FatalSyncError'
  readonly code?: string

  constructor(message: string, options: { code?: string; cause?: unknown } = {}) {
    super(message, { cause: options.cause })
    this.code = options.code
  }
}

/**
 * Turns any error into a fatal one, with the context in front of its message. An error that is already fatal is
 * returned as it is, because its own context is more exact.
 */
export function fatalSyncError(context: string, error: unknown): FatalSyncError {
  if (error instanceof FatalSyncError) return error
  const { message, code } = getSyncIssue(error)
  return new FatalSyncError(`${context}: ${message}`, { code, cause: error })
}

export function getSyncIssue(error: unknown): SyncIssue {
  const { message, code } = asErrorLike(error)
  const issue: SyncIssue = { message: typeof message === 'string' ? message : toMessage(error) }
  if (typeof code === 'string') issue.code = code
  return issue
}

const toMessage = (thrownValue: unknown) => (thrownValue ? String(thrownValue) : 'Unknown sync error')

export function asErrorLike(error: unknown): { message?: unknown; code?: unknown } {
  return typeof error === 'object' && error !== null ? error : {}
}
