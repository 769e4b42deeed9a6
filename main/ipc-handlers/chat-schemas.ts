/** The schemas for the arguments of the "chat:" requests. */

import { z } from 'zod'
import {
  isReflectReasoningEffortSupported,
  REFLECT_MODEL_VALUES,
  REFLECT_REASONING_EFFORT_VALUES,
} from '#shared/models.ts'

/**
 * Accepts 1 to 64 characters and does not check their form. The schemas below also use it for
 * stream and message ids.
 */
export const reflectionIdSchema = z.string().min(1).max(64)

/**
 * Unknown keys are rejected. The last check compares two fields, so it sits on the whole object: a
 * request without a reasoning effort passes, but a given effort must be one that the chosen model
 * supports.
 */
export const reflectionTurnStartSchema = z
  .strictObject({
    streamId: reflectionIdSchema,
    reflectionId: reflectionIdSchema,
    triggerUserMessageId: reflectionIdSchema,
    model: z.enum(REFLECT_MODEL_VALUES),
    reasoningEffort: z.enum(REFLECT_REASONING_EFFORT_VALUES).optional(),
    enableTools: z.boolean().optional(),
  })
  .refine(
    ({ model, reasoningEffort }) => !reasoningEffort || isReflectReasoningEffortSupported(model, reasoningEffort),
    {
      path: ['reasoningEffort'],
      // The input is the whole request, not just the field in `path`, so both values can go into
      // the message.
      error: ({ input }) => {
        const { model, reasoningEffort } = input as { model: string; reasoningEffort: string }
        return `Reasoning effort ${reasoningEffort} is not supported by ${model}`
      },
    },
  )

export const reflectionAttentionAcknowledgeSchema = z.strictObject({
  reflectionId: reflectionIdSchema,
  assistantMessageId: reflectionIdSchema,
})

export const reflectionContextPreviewSchema = z.strictObject({
  href: z.string().max(240),
  reflectionId: reflectionIdSchema.optional(),
})
