/**
 * Validates the arguments of each journal tool. The checks are stricter than the descriptions that the model is given.
 */

import { z } from 'zod'
import { DAY_KEY_PATTERN } from '#shared/day-key.ts'
import { MONTH_KEY_PATTERN } from '#shared/month-key.ts'
import { FIND_MOMENTS_LIMITS, FIND_THREADS_LIMITS } from './definitions.ts'

/** Thrown when a model passes valid arguments that this model isn't allowed to use. */
export class ToolArgumentError extends Error {
  /**
   * Without this field, `name` would be the inherited `Error`.
   */
  override readonly name = 'ToolArgumentError'
}

/**
 * Accepts any id in the 8-4-4-4-12 hex form, without the version check of `z.uuid()`.
 */
const id = z.guid()
const date = z.string().regex(DAY_KEY_PATTERN)
const query = z.string().min(1).max(200)

/**
 * A strict object refuses unknown keys, so a misspelled argument fails instead of being ignored.
 */
export const entryByDateArguments = z.strictObject({ date })
export const recordArguments = z.strictObject({ id })
export const synthesisArguments = z.strictObject({
  period: z.literal('month'),
  key: z.string().regex(MONTH_KEY_PATTERN),
})

export const findThreadsArguments = z.strictObject({
  query: query.optional(),
  limit: z.int().min(1).max(FIND_THREADS_LIMITS.max).optional(),
})

const { focused, exhaustive } = FIND_MOMENTS_LIMITS

/**
 * The length limits let a query of spaces through, so the checks trim it: `'  '` counts as no
 * query and needs a `thread_id`. The schema allows a `limit` up to the exhaustive maximum, and the
 * last check lowers this to the focused maximum unless `mode` is `exhaustive`, so an omitted
 * `mode` counts as focused. The default limit serves just this check; an omitted `limit` stays
 * undefined in the result.
 */
export const findMomentsArguments = z
  .strictObject({
    query: query.optional(),
    from: date.optional(),
    to: date.optional(),
    thread_id: id.optional(),
    retrieval: z.enum(['fts', 'semantic', 'hybrid']).optional(),
    order: z.enum(['recent', 'chronological']).optional(),
    mode: z.enum(['focused', 'exhaustive']).optional(),
    cursor: z.string().min(1).max(2000).optional(),
    limit: z.int().min(1).max(exhaustive.max).optional(),
  })
  .refine(({ query, thread_id }) => query?.trim() || thread_id, { message: 'query or thread_id is required' })
  .refine(({ query, retrieval }) => query?.trim() || !retrieval, {
    message: 'retrieval requires query',
    path: ['retrieval'],
  })
  .refine(({ mode, limit = focused.default }) => mode === 'exhaustive' || limit <= focused.max, {
    message: `focused retrieval is limited to ${focused.max} results; use exhaustive mode for batches of ${exhaustive.max}`,
    path: ['limit'],
  })

export type FindMomentsArguments = z.infer<typeof findMomentsArguments>
