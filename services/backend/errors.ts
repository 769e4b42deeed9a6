/** What the backend, its client and the sync worker throw, read into one form. */

export interface SyncIssue {
  message: string
  code?: string
}

/** Ends a whole sync cycle, wherever it is thrown. */
export class FatalSyncError extends Error {
  override readonly name = 'FatalSyncError'
  readonly code?: string

  constructor(message: string, options: { code?: string; cause?: unknown } = {}) {
    super(message, { cause: options.cause })
    this.code = options.code
  }
}

/** Keeps an error that is fatal already, so that the innermost context survives. */
export function fatalSyncError(context: string, error: unknown): FatalSyncError {
  if (error instanceof FatalSyncError) return error
  const { message, code } = getSyncIssue(error)
  return new FatalSyncError(`${context}: ${message}`, { code, cause: error })
}

export function getSyncIssue(error: unknown): SyncIssue {
  const { message, code } = asErrorLike(error)
  return {
    message: typeof message === 'string' ? message : error ? String(error) : 'Unknown sync error',
    ...(typeof code === 'string' && { code }),
  }
}

export function asErrorLike(error: unknown): { message?: unknown; code?: unknown } {
  return typeof error === 'object' && error !== null ? error : {}
}
