import type { z } from 'zod'
import { createLogger } from '#services/logging/logger.ts'

const log = createLogger('IPC:Validation')

/** Thrown if a window has sent invalid arguments. The window gets only the `message`, not the `issues`. */
export class IpcValidationError extends Error {
  override readonly name = 'IpcValidationError'

  constructor(
    readonly handler: string,
    readonly issues: readonly z.core.$ZodIssue[],
  ) {
    super(`Invalid payload for IPC handler '${handler}'`)
  }
}

/**
 * Returns the payload as parsed by the schema, or throws if it is invalid. Logs only the paths of invalid values,
 * because the values may be journal text.
 */
export function parseIpcPayload<Schema extends z.ZodType>(
  handler: string,
  schema: Schema,
  data: unknown,
): z.output<Schema> {
  const result = schema.safeParse(data)
  if (result.success) return result.data
  const paths = result.error.issues.map((issue) => issue.path.join('.') || '<root>')
  log.warn('IPC payload rejected', { handler, paths })
  throw new IpcValidationError(handler, result.error.issues)
}
