/**
 * Schemas of the data that the analysis exchanges with the models and with its worker process. Use `strictObject` for
 * the response of a model: the model is then told to return exactly these fields, and a response with any other field
 * is rejected.
 */

import { z } from 'zod'
import { findTextInMarkdown } from '#shared/markdown/escapes.ts'
import { MomentSignificanceEnum, ThreadTypeEnum } from '#shared/memory-vocabulary.ts'
import { isThreadProfileWithinBudget, MAX_THREAD_PROFILE_TOKENS } from '../ai/thread-profile.ts'

export const EXTRACTION_OUTPUT_LIMITS = { maxNameLength: 96, maxSummaryLength: 360, maxQuotesPerMoment: 3 }

const { maxNameLength, maxSummaryLength, maxQuotesPerMoment } = EXTRACTION_OUTPUT_LIMITS

const shortId = z.string().min(1).max(128)
const position = z.int().min(0)
const threadName = z.string().min(1).max(maxNameLength)
const threadKey = z.string().regex(/^T[1-9]\d*$/)
const imageRef = z.string().regex(/^I[1-9]\d*$/)

/** The id of an existing thread, or the temporary name of a new one, such as "N1". */
export const ThreadRefSchema = shortId
export const NewThreadRefSchema = z.string().regex(/^N[1-9]\d*$/)
export const MomentIdSchema = shortId

// Extracting moments. The sentences of an entry are numbered from 1. A range contains the numbers of its first and its
// last sentence.

export const SourceRangesSchema = z.array(z.strictObject({ first: z.int().min(1), last: z.int().min(1) })).min(1)

export const RawExtractedMomentDraftSchema = z.strictObject({
  name: z.string(),
  summary: z.string(),
  source_ranges: SourceRangesSchema,
})
export const ExtractionDraftOutputSchema = z.strictObject({ moments: z.array(RawExtractedMomentDraftSchema) })

export const ExtractedMomentDraftSchema = z.object({
  name: z.string().max(maxNameLength),
  summary: z.string().max(maxSummaryLength),
  source_ranges: SourceRangesSchema,
})
export const ExtractionDraftSchema = z.object({ moments: z.array(ExtractedMomentDraftSchema) })
export type ExtractionDraft = z.infer<typeof ExtractionDraftSchema>

// The following schemas are for new threads and for updates of thread profiles.

export const CuratorNewThreadSchema = z.strictObject({
  ref: NewThreadRefSchema,
  name: threadName,
  type: ThreadTypeEnum,
})
export const CuratorRelationSchema = z.strictObject({ moment_index: position, thread_ref: ThreadRefSchema })
export const CuratorRenameSchema = z.strictObject({ thread_id: ThreadRefSchema, name: threadName })
export const ThreadCuratorPlanSchema = z.strictObject({
  new_threads: z.array(CuratorNewThreadSchema),
  relations: z.array(CuratorRelationSchema),
  renames: z.array(CuratorRenameSchema),
})

export const ThreadUpdateDecisionSchema = z.strictObject({
  thread_key: threadKey,
  decision: z.enum(['keep', 'replace']),
  summary: z.string().nullable(),
})
export const ThreadUpdateBatchResultSchema = z.strictObject({ decisions: z.array(ThreadUpdateDecisionSchema) })
export type ThreadUpdateBatchResult = z.infer<typeof ThreadUpdateBatchResultSchema>

// The input of the worker process that converts extracted moments into the form in which they are stored.

export const ExtractedMomentSchema = z.strictObject({
  name: z.string().max(maxNameLength),
  summary: z.string().max(maxSummaryLength),
  description: z.string(),
  quotes: z.array(z.string()).max(maxQuotesPerMoment),
  significance: MomentSignificanceEnum.nullable(),
  related_thread_refs: z.array(ThreadRefSchema),
})

const ThreadSnapshotSchema = z.object({
  id: z.string(),
  name: z.string().nullable(),
  type: z.string().nullable(),
  summary: z.string().nullable(),
  updated_at: z.string().optional(),
})

const ThreadProfileSchema = z
  .string()
  .trim()
  .min(1)
  .refine(isThreadProfileWithinBudget, `Thread profile exceeds ${MAX_THREAD_PROFILE_TOKENS} tokens`)

export const ExtractionResultSchema = z.strictObject({
  moments: z.array(ExtractedMomentSchema),
  curation: ThreadCuratorPlanSchema,
  historical_links: z.array(
    z.strictObject({ moment_id: MomentIdSchema, thread_ref: NewThreadRefSchema, anchor_text: z.string().nullable() }),
  ),
  core: z
    .object({
      entry_content: z.string(),
      attempt_id: z.string().optional(),
      thread_snapshot: z.array(ThreadSnapshotSchema).optional(),
      summary_updates: z.array(z.object({ thread_ref: ThreadRefSchema, summary: ThreadProfileSchema.nullable() })),
    })
    .optional(),
  attachment_assignments: z
    .array(z.strictObject({ attachment_id: shortId, moment_index: position, thread_refs: z.array(ThreadRefSchema) }))
    .optional(),
})
export type ExtractionResult = z.infer<typeof ExtractionResultSchema>

// The schemas below are for prompts that the program doesn't use yet.

export const HistoricalThreadLinkSchema = z.strictObject({ moment_id: MomentIdSchema, thread_ref: NewThreadRefSchema })
export const HistoricalThreadLinkerPlanSchema = z.strictObject({ links: z.array(HistoricalThreadLinkSchema) })

export const RawMomentAnnotationSchema = z.strictObject({ thread_key: threadKey, anchor_text: z.string() })
export const RawMomentEnrichmentSchema = z.strictObject({
  moment_index: position,
  significance: MomentSignificanceEnum,
  quotes: z.array(z.string()).max(maxQuotesPerMoment),
  annotations: z.array(RawMomentAnnotationSchema),
})
export const RawHistoricalMomentAnnotationsSchema = z.strictObject({
  historical_moment_index: position,
  annotations: z.array(RawMomentAnnotationSchema),
})
export const MomentEnrichmentGenerationOutputSchema = z.strictObject({
  enrichments: z.array(RawMomentEnrichmentSchema),
  historical_annotations: z.array(RawHistoricalMomentAnnotationsSchema),
})

export const MomentEnrichmentSchema = z.object(RawMomentEnrichmentSchema.shape)
export const MomentEnrichmentGenerationResultSchema = z.object({
  enrichments: z.array(MomentEnrichmentSchema),
  historical_annotations: z.array(z.object(RawHistoricalMomentAnnotationsSchema.shape)),
})

export const RawAttachmentMatchingAssignmentSchema = z.strictObject({
  image_ref: imageRef,
  moment_index: position.nullable(),
  thread_refs: z.array(ThreadRefSchema),
})
export const AttachmentMatchingOutputSchema = z.strictObject({
  assignments: z.array(RawAttachmentMatchingAssignmentSchema),
})

/**
 * Validates a model's response. Names and summaries that are too long are cut off, and line breaks in them become
 * spaces.
 */
export function validateExtractionDraft(data: unknown): ExtractionDraft {
  const { moments } = ExtractionDraftOutputSchema.parse(data)
  return ExtractionDraftSchema.parse({
    moments: moments.map(({ name, summary, source_ranges }) => ({
      name: toSingleLine(name, maxNameLength),
      summary: toSingleLine(summary, maxSummaryLength),
      source_ranges,
    })),
  })
}

function toSingleLine(text: string, maximumLength: number): string {
  const shortenedText = text.trim().replace(/\s+/g, ' ').slice(0, maximumLength)
  const halfEmojiAtEnd = /[\ud800-\udbff]$/
  return shortenedText.replace(halfEmojiAtEnd, '').trimEnd()
}

export function validateExtractionResult(data: unknown): ExtractionResult {
  return ExtractionResultSchema.parse(data)
}

/** Returns the first three different candidates that occur word for word in the text. */
export function validateMomentQuotes(visibleDescription: string, candidates: string[]): string[] {
  const quotes = candidates.flatMap((candidate) => findTextInMarkdown(visibleDescription, candidate.trim()) || [])
  return [...new Set(quotes)].slice(0, maxQuotesPerMoment)
}
