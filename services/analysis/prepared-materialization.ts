/**
 * The output of the worker process that converts extracted moments into the form in which they are stored.
 *
 * At present, it only contains moments with a name, a summary and a text, and in `core` the entry's text and the id of
 * the analysis attempt. The other parts are not used yet, and always empty:
 *
 * - `newThreads`, `curation`, `historicalRelations` and `attachmentAssignments`
 * - `quotes`, `significance` and `relatedThreadRefs` of a moment
 * - `threadSnapshot` and `summaryUpdates` in `core`
 *
 * Later stages of the analysis find threads, quotes and images, and store them without this payload. They only share
 * the types `NewThread` and `HistoricalRelation`.
 */

import { z } from 'zod'
import { MomentSignificanceEnum, ThreadTypeEnum } from '#shared/memory-vocabulary.ts'
import { isThreadProfileWithinBudget } from '../ai/thread-profile.ts'

const nonBlankText = z.string().refine((text) => text.trim() !== '')

const listsSchema = z.object({
  newThreads: z.array(z.unknown()),
  curation: z.strictObject({ renames: z.array(z.unknown()) }),
  moments: z.array(z.unknown()),
  historicalRelations: z.array(z.unknown()).optional(),
  attachmentAssignments: z.array(z.unknown()).optional(),
})

/** `ref` is a temporary name for the thread within this payload, such as "N1". */
const newThreadSchema = z.object({ ref: nonBlankText, name: nonBlankText, type: ThreadTypeEnum })
const renameSchema = z.object({ threadId: nonBlankText, name: nonBlankText })
const momentSchema = z.object({
  name: nonBlankText,
  summary: z.string(),
  /** Markdown. It may contain markers for text that refers to one of the related threads. */
  content: z.string(),
  /** The same text in the JSON format of the BlockNote editor. Older versions of the program read only this. */
  legacyDescription: z.string(),
  quotes: z.array(z.string()),
  significance: MomentSignificanceEnum.nullable(),
  /** Ids of existing threads, or the `ref` of new ones. */
  relatedThreadRefs: z.array(z.string()),
})
/** Links a moment of another entry to a thread. `anchorText` is the text in the moment that refers to the thread. */
const historicalRelationSchema = z.object({
  momentId: nonBlankText,
  threadRef: nonBlankText,
  anchorText: z.string().nullable(),
})
const attachmentAssignmentSchema = z.object({
  attachmentId: nonBlankText,
  momentIndex: z.int().min(0),
  threadRefs: z.array(nonBlankText),
})

export type NewThread = z.infer<typeof newThreadSchema>
export type ThreadRename = z.infer<typeof renameSchema>
export type PreparedMoment = z.infer<typeof momentSchema>
export type HistoricalRelation = z.infer<typeof historicalRelationSchema>
export type AttachmentAssignment = z.infer<typeof attachmentAssignmentSchema>

export interface ThreadSnapshot {
  id: string
  name: string | null
  type: string | null
  summary: string | null
  updated_at?: string
}

export interface PreparedMaterialization {
  /**
   * The entry's text and the threads as the models have read them. If they have changed since, nothing is stored.
   * `summaryUpdates` contains new profiles of threads.
   */
  core?: {
    entryContent: string
    attemptId?: string
    threadSnapshot?: ThreadSnapshot[]
    summaryUpdates: { threadRef: string; summary: string | null }[]
  }
  newThreads: NewThread[]
  curation: { renames: ThreadRename[] }
  moments: PreparedMoment[]
  historicalRelations?: HistoricalRelation[]
  attachmentAssignments?: AttachmentAssignment[]
}

export function validatePreparedMaterialization(payload: PreparedMaterialization): void {
  assertMatches(listsSchema, payload, 'Analysis materialization payload is invalid')
  const { newThreads, curation, moments, core, historicalRelations = [], attachmentAssignments = [] } = payload
  assertMatches(z.array(newThreadSchema), newThreads, 'Analysis new-thread payload is invalid')
  assertMatches(z.array(renameSchema), curation.renames, 'Analysis rename payload is invalid')
  assertMatches(z.array(momentSchema), moments, 'Analysis moment payload is invalid')
  if (core) validateCoreOnlyPayload(payload, core)
  assertMatches(
    z.array(historicalRelationSchema),
    historicalRelations,
    'Analysis historical-relation payload is invalid',
  )
  validateAssignments(attachmentAssignments, moments)
}

/**
 * Validates a payload with a `core`, which comes from the first stage of the analysis. It may contain threads with
 * their profiles, but nothing that only later stages determine, such as quotes.
 */
function validateCoreOnlyPayload(payload: PreparedMaterialization, core: NonNullable<PreparedMaterialization['core']>) {
  const { newThreads, curation, moments, attachmentAssignments = [] } = payload
  const isCoreValid = typeof core.entryContent === 'string' && Array.isArray(core.summaryUpdates)
  if (!isCoreValid) throw new Error('Invalid core-only materialization')
  const hasAssessments = moments.some(({ significance, quotes }) => significance !== null || quotes.length > 0)
  const hasMoreThanCore = curation.renames.length > 0 || attachmentAssignments.length > 0 || hasAssessments
  if (hasMoreThanCore) throw new Error('Invalid core-only materialization')
  const newRefs = newThreads.map(({ ref }) => ref)
  const relatedRefs = moments.flatMap(({ relatedThreadRefs }) => relatedThreadRefs)
  validateSummaryUpdates(core.summaryUpdates, { newRefs, relatedRefs })
}

/** Throws unless there is exactly one update for each thread of the payload. New threads must get a profile. */
function validateSummaryUpdates(
  summaryUpdates: { threadRef: string; summary: string | null }[],
  { newRefs, relatedRefs }: { newRefs: string[]; relatedRefs: string[] },
) {
  const expectedRefs = new Set([...newRefs, ...relatedRefs])
  const updatedRefs = new Set<string>()
  for (const { threadRef, summary } of summaryUpdates) {
    const isExpected = expectedRefs.has(threadRef) && !updatedRefs.has(threadRef)
    const isValidSummary = summary === null || (summary.trim() !== '' && isThreadProfileWithinBudget(summary))
    if (!isExpected || !isValidSummary) throw new Error('Invalid atomic summary plan')
    if (summary === null && newRefs.includes(threadRef)) throw new Error('New thread has no initial summary')
    updatedRefs.add(threadRef)
  }
  if (updatedRefs.size !== expectedRefs.size) throw new Error('Incomplete atomic summary plan')
}

const INVALID_ASSIGNMENT = 'Analysis attachment assignment is invalid'

function validateAssignments(assignments: AttachmentAssignment[], moments: PreparedMoment[]) {
  assertMatches(z.array(attachmentAssignmentSchema), assignments, INVALID_ASSIGNMENT)
  const assignedIds = new Set<string>()
  for (const { attachmentId, momentIndex, threadRefs } of assignments) {
    const moment = moments[momentIndex]
    if (!moment) throw new Error(INVALID_ASSIGNMENT)
    if (assignedIds.has(attachmentId)) throw new Error('Analysis contains a duplicate attachment assignment')
    assignedIds.add(attachmentId)
    const hasUnrelatedThread = threadRefs.some((ref) => !moment.relatedThreadRefs.includes(ref))
    if (hasUnrelatedThread) throw new Error('Analysis attachment thread is not related to its selected moment')
  }
}

/** Throws an error with a fixed text, because the validator's own message would quote the journal. */
function assertMatches(schema: z.ZodType, value: unknown, message: string) {
  if (!schema.safeParse(value).success) throw new Error(message)
}
