/**
 * What the preparation worker makes of an extraction, and what is then written into the journal. Extraction brings only
 * moments, with a name, a summary and a text. No request uses the rest of this form yet.
 */

import { z } from 'zod'
import { MomentSignificanceEnum, ThreadTypeEnum } from '#shared/memory-vocabulary.ts'
import { isThreadProfileWithinBudget } from '../ai/thread-profile.ts'

const words = z.string().refine((text) => text.trim() !== '')

const listsSchema = z.object({
  newThreads: z.array(z.unknown()),
  curation: z.strictObject({ renames: z.array(z.unknown()) }),
  moments: z.array(z.unknown()),
  historicalRelations: z.array(z.unknown()).optional(),
  attachmentAssignments: z.array(z.unknown()).optional(),
})

/** `ref` names the thread within the payload, such as "N1". */
const newThreadSchema = z.object({ ref: words, name: words, type: ThreadTypeEnum })
const renameSchema = z.object({ threadId: words, name: words })
const momentSchema = z.object({
  name: words,
  summary: z.string(),
  /** Markdown, which may mark words as being about the related threads. */
  content: z.string(),
  /** The same as the editor's blocks, for devices that read nothing else. */
  legacyDescription: z.string(),
  quotes: z.array(z.string()),
  significance: MomentSignificanceEnum.nullable(),
  /** Ids of threads, or the refs of new ones. */
  relatedThreadRefs: z.array(z.string()),
})
/** Ties a moment of another entry to a thread, perhaps by these of its words. */
const historicalRelationSchema = z.object({ momentId: words, threadRef: words, anchorText: z.string().nullable() })
const attachmentAssignmentSchema = z.object({
  attachmentId: words,
  momentIndex: z.int().min(0),
  threadRefs: z.array(words),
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
  /** What the models were shown. */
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

/** Throws at the first rule that is broken. */
export function validatePreparedMaterialization(payload: PreparedMaterialization): void {
  require(listsSchema, payload, 'Analysis materialization payload is invalid')
  const { newThreads, curation, moments, core, historicalRelations = [], attachmentAssignments = [] } = payload
  require(z.array(newThreadSchema), newThreads, 'Analysis new-thread payload is invalid')
  require(z.array(renameSchema), curation.renames, 'Analysis rename payload is invalid')
  require(z.array(momentSchema), moments, 'Analysis moment payload is invalid')
  if (core) validateCore(payload, core)
  require(z.array(historicalRelationSchema), historicalRelations, 'Analysis historical-relation payload is invalid')
  validateAssignments(attachmentAssignments, moments)
}

/** With what the models were shown come threads and their profiles, but nothing that is assessed later. */
function validateCore(
  { newThreads, curation, moments, attachmentAssignments = [] }: PreparedMaterialization,
  core: NonNullable<PreparedMaterialization['core']>,
) {
  const isAssessed = moments.some(({ significance, quotes }) => significance !== null || quotes.length > 0)
  const isCore = typeof core.entryContent === 'string' && Array.isArray(core.summaryUpdates)
  if (!isCore || curation.renames.length > 0 || attachmentAssignments.length > 0 || isAssessed) {
    throw new Error('Invalid core-only materialization')
  }
  const newRefs = new Set(newThreads.map(({ ref }) => ref))
  const referenced = new Set([...newRefs, ...moments.flatMap(({ relatedThreadRefs }) => relatedThreadRefs)])
  const updated = new Set<string>()
  for (const { threadRef, summary } of core.summaryUpdates) {
    const isProfile = summary === null || (summary.trim() !== '' && isThreadProfileWithinBudget(summary))
    if (!referenced.has(threadRef) || updated.has(threadRef) || !isProfile)
      throw new Error('Invalid atomic summary plan')
    if (summary === null && newRefs.has(threadRef)) throw new Error('New thread has no initial summary')
    updated.add(threadRef)
  }
  if (updated.size !== referenced.size) throw new Error('Incomplete atomic summary plan')
}

function validateAssignments(assignments: AttachmentAssignment[], moments: PreparedMoment[]) {
  const isInvalid = 'Analysis attachment assignment is invalid'
  require(z.array(attachmentAssignmentSchema), assignments, isInvalid)
  const assigned = new Set<string>()
  for (const { attachmentId, momentIndex, threadRefs } of assignments) {
    const moment = moments[momentIndex]
    if (!moment) throw new Error(isInvalid)
    if (assigned.has(attachmentId)) throw new Error('Analysis contains a duplicate attachment assignment')
    assigned.add(attachmentId)
    if (threadRefs.some((ref) => !moment.relatedThreadRefs.includes(ref))) {
      throw new Error('Analysis attachment thread is not related to its selected moment')
    }
  }
}

/** The validator's own message would quote the journal. */
function require(schema: z.ZodType, value: unknown, message: string) {
  if (!schema.safeParse(value).success) throw new Error(message)
}
