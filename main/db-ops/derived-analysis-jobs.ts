/**
 * The jobs that add details to a finished analysis:
 *
 * - An enrichment job handles one moment, which is an event in an entry. It adds quotes, emotions, scores and links to
 *   threads, which are recurring subjects such as a person or a hobby.
 * - An image job finds the moment and the threads that one image belongs to.
 *
 * This file finds the next job, reads what a model needs for it, and stores the result if the journal hasn't changed
 * since.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EntryAttachmentRow } from '#db/records/journal.ts'
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import { validateMomentQuotes } from '#services/analysis/extraction-schemas.ts'
import { constrainEnrichmentAnchors, type EnrichmentAnchor } from '#shared/enrichment-anchors.ts'
import {
  MomentEmotionTagsSchema,
  RelationTagsSchema,
  significanceScoreToLegacySignificance,
} from '#shared/memory-vocabulary.ts'
import { applyMaterializedMomentThreadAnnotationCandidates } from '#shared/moment-thread-annotations.ts'
import { stripMomentThreadLinksFromMarkdown, undoMomentThreadLinks } from '#shared/moment-thread-links.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteAttachmentLinksByAttachmentIds } from './attachment-links.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { getEntryDateById } from './entry-analysis.ts'
import { forgetFailedImage } from './failed-images.ts'
import { RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { createQuotesForMoment, softDeleteQuotesByMomentIds } from './quotes.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'
import { getPostponedThreadIdsAsJson, HAS_NO_PROFILE } from './thread-profiles.ts'

export type DerivedJobKind = 'enrichment' | 'image'

export interface DerivedJob {
  id: string
  /** Increases each time the job has to be done again. */
  revision: number
}

const IS_ENTRY_FOR_THIS_DEVICE = `
  entries.deleted_at is null and is_finished and entries.id not in ${RESERVED_FOR_OTHER_DEVICES}`
const IS_ENTRY_ANALYSED = `exists (
  select 1 from entry_analysis where entry_id = entries.id and status = 'done' and deleted_at is null)`

const FROM_DUE_ENRICHMENTS = `
  from moments join entries on entries.id = entry_id
  where moments.deleted_at is null and enrichment_status = 'not_enriched' and moments.content is not null
    and discovery_status = 'done' and linking_status = 'done' and ${IS_ENTRY_FOR_THIS_DEVICE}`

const FROM_DUE_IMAGES = `
  from entry_attachments join entries on entries.id = entry_id
  where entry_attachments.deleted_at is null and analysis_status = 'not_analyzed' and attachment_type = 'image'
    and ${IS_ENTRY_FOR_THIS_DEVICE} and ${IS_ENTRY_ANALYSED}`

/**
 * Returns the next job, or null if no job may run now. Jobs of earlier days come first. This is called after every
 * save, when there usually is no job, so it must be fast.
 */
export function findDerivedJob(kind: DerivedJobKind, mayRun: (job: DerivedJob) => boolean): DerivedJob | null {
  return kind === 'enrichment' ? findEnrichmentJob(mayRun) : findImageJob(mayRun)
}

function findEnrichmentJob(mayRun: (job: DerivedJob) => boolean): DerivedJob | null {
  const dueJobs = getDatabase()
    .prepare<[], DerivedJob>(`
      select moments.id, enrichment_revision as revision ${FROM_DUE_ENRICHMENTS} order by moments.date, moments.id`)
    .iterate()
  for (const job of dueJobs) if (mayRun(job)) return job
  return null
}

/**
 * To find the next job, at most this many images are checked. An image has to wait while a thread of its entry has no
 * profile. If all checked images have to wait, no job starts for now. That doesn't last long, because missing profiles
 * are soon written or given up.
 */
const MAX_CHECKED_IMAGES = 100

function findImageJob(mayRun: (job: DerivedJob) => boolean): DerivedJob | null {
  const dueJobs = getDatabase()
    .prepare<[], DerivedJob & { entryId: string }>(`
      select entry_attachments.id, analysis_revision as revision, entry_id as entryId ${FROM_DUE_IMAGES}
      order by entry_date, entry_attachments.id`)
    .all()
    .filter(mayRun)
  const job = dueJobs.slice(0, MAX_CHECKED_IMAGES).find(({ entryId }) => !isWaitingForProfile(entryId))
  return job ? { id: job.id, revision: job.revision } : null
}

/**
 * Returns whether a thread of this entry has no profile yet. An entry's images are linked to moments and threads only
 * after all threads of the entry have profiles.
 */
function isWaitingForProfile(entryId: string): boolean {
  const findThreadWithoutProfile = getDatabase().prepare(`
    select 1 from relations cross join threads on threads.id = thread_id and threads.deleted_at is null
    where entry_id = ? and relations.deleted_at is null and ${HAS_NO_PROFILE}
      and threads.id not in (select value from json_each(?)) limit 1`)
  return findThreadWithoutProfile.get(entryId, getPostponedThreadIdsAsJson()) !== undefined
}

const ROWS_PER_BATCH = 1000

/** SQL to find moments or images that an older version of the program has already handled, and to mark them as done. */
const OLDER_RESULTS = {
  enrichment: {
    table: 'moments',
    setDone: "enrichment_status = 'enriched'",
    isOlderResult: `version < 6 and enrichment_status = 'not_enriched' and enrichment_revision = 0
      and significance in ('low', 'medium', 'high')`,
  },
  image: {
    table: 'entry_attachments',
    setDone: "analysis_status = 'analyzed'",
    isOlderResult: "version = 5 and analysis_status = 'not_analyzed' and analysis_revision = 0",
  },
} as const

/**
 * Marks moments or images as done if an older version of the program has already handled them. Their quotes and links
 * are kept, and no model is asked again. Works in batches, so that a long journal doesn't block the main process.
 */
export async function markOlderResultsAsDone(kind: DerivedJobKind): Promise<void> {
  const { table, setDone, isOlderResult } = OLDER_RESULTS[kind]
  const selectNextOlderResults = `
    select ${table}.id from entry_analysis join ${table} on ${table}.entry_id = entry_analysis.entry_id
    where entry_analysis.deleted_at is null and status = 'done' and ${table}.deleted_at is null and ${isOlderResult}
    limit ${ROWS_PER_BATCH}`
  const markNextAsDone = getDatabase().prepare<[string]>(`
    update ${table} set ${setDone}, updated_at = ?, sync_status = 'dirty' where id in (${selectNextOlderResults})`)
  while (markNextAsDone.run(nextWriteTime()).changes > 0) {
    notifyLocalWrite('older analysis results')
    await nextTurn()
  }
}

type ShownThread = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'>
type ShownMoment = Pick<MomentRow, 'id' | 'name' | 'summary' | 'content'>

export interface EnrichmentSource
  extends ShownMoment,
    Pick<MomentRow, 'entry_id' | 'enrichment_revision' | 'enrichment_scope'> {
  /** `relation_snapshot` lists the relations between the moment and the thread: a JSON array of their ids. */
  threads: (ShownThread & { relation_snapshot: string })[]
}

export interface ImageSource extends Pick<EntryAttachmentRow, 'id' | 'entry_id' | 'analysis_revision' | 'metadata'> {
  analysis_id: string
  /** The `content` of these moments contains no links to threads. */
  moments: ShownMoment[]
  threads: ShownThread[]
}

/**
 * Returns what a model needs to add details such as quotes and scores to a moment. Returns null if this doesn't have to
 * be done now.
 */
export function getEnrichmentSource(id: string): EnrichmentSource | null {
  const moment = getDatabase()
    .prepare<[string], Omit<EnrichmentSource, 'threads'>>(`
      select moments.id, entry_id, name, summary, moments.content, enrichment_revision, enrichment_scope
      ${FROM_DUE_ENRICHMENTS} and moments.id = ?`)
    .get(id)
  return moment ? { ...moment, threads: getThreadsWithRelationIds(id) } : null
}

function getThreadsWithRelationIds(momentId: string): EnrichmentSource['threads'] {
  return getDatabase()
    .prepare<[string], EnrichmentSource['threads'][number]>(`
      select threads.id, name, type, summary, json_group_array(relation_id) as relation_snapshot from threads
      join (select id as relation_id, thread_id from relations where moment_id = ? and deleted_at is null order by id)
        on thread_id = threads.id
      where deleted_at is null group by threads.id order by threads.id`)
    .all(momentId)
}

/**
 * Returns what a model needs to match an image with a moment and threads. Returns null if the image is already matched,
 * or if it can't be matched yet, for example because a thread has no profile.
 */
export function getImageSource(id: string): ImageSource | null {
  const image = getDatabase()
    .prepare<[string], Omit<ImageSource, 'moments' | 'threads'>>(`
      select entry_attachments.id, entry_id, analysis_revision, metadata, (
        select id from entry_analysis where entry_id = entries.id and deleted_at is null) as analysis_id
      ${FROM_DUE_IMAGES} and entry_attachments.id = ?`)
    .get(id)
  if (!image || isWaitingForProfile(image.entry_id)) return null
  const threads = getThreadsOfEntry(image.entry_id)
  const moments = getMomentsWithLinksRemoved(image.entry_id)
  return { ...image, moments, threads }
}

function getThreadsOfEntry(entryId: string): ShownThread[] {
  return getDatabase()
    .prepare<[string], ShownThread>(`
      select id, name, type, summary from threads where deleted_at is null and id in (
        select thread_id from relations where deleted_at is null
          and moment_id in (select id from moments where entry_id = ? and deleted_at is null))
      order by id`)
    .all(entryId)
}

function getMomentsWithLinksRemoved(entryId: string): ShownMoment[] {
  const moments = getDatabase()
    .prepare<[string], ShownMoment>(`
      select id, name, summary, content from moments where entry_id = ? and deleted_at is null order by id`)
    .all(entryId)
  return moments.map((moment) => ({ ...moment, content: stripMomentThreadLinksFromMarkdown(moment.content ?? '') }))
}

/**
 * Returns whether the data that was sent to the model is still the same in the journal. Ignores the summaries of
 * threads and the links in the moment's text, because other jobs may rewrite them at the same time.
 */
function isSameSource<Source extends EnrichmentSource | ImageSource>(source: Source, current: Source | null): boolean {
  return current !== null && toComparableJson(source) === toComparableJson(current)
}

function toComparableJson(source: EnrichmentSource | ImageSource): string {
  const threads = source.threads.map((thread) => ({ ...thread, summary: null }))
  if (!('content' in source)) return JSON.stringify({ ...source, threads })
  const content = stripMomentThreadLinksFromMarkdown(source.content ?? '')
  return JSON.stringify({ ...source, content, threads })
}

/** Returns the name of a moment's thread in requests to a model: "T1" for the first thread, "T2" for the second. */
const getThreadKey = (index: number) => `T${index + 1}`

export interface RelationAssessment {
  /** "T1" is the first thread of the moment, "T2" the second. */
  thread_key: string
  /** From 0 to 1. */
  significance_score: number
  tags: string[]
}

export interface Enrichment {
  /**
   * The significance of the moment, from 0 to 1. Only the first enrichment of a moment has a `score` and
   * `emotion_tags`.
   */
  score?: number
  emotion_tags?: string[]
  quotes: string[]
  annotations: EnrichmentAnchor[]
  /** One for each thread of the moment. */
  relations: RelationAssessment[]
}

/**
 * Stores the details that a model has found for a moment, such as quotes and scores. Returns false and stores nothing
 * if the moment or its threads have changed since `source` was read.
 */
export function applyEnrichment(source: EnrichmentSource, enrichment: Enrichment): boolean {
  const now = nextWriteTime()
  const isWritten = getDatabase().transaction(() => {
    if (!isSameSource(source, getEnrichmentSource(source.id))) return false
    const text = undoMomentThreadLinks(source.content ?? '')
    const content = addThreadLinks(text, source, enrichment.annotations)
    saveRelationAssessments(source, enrichment.relations, now)
    const isFirstEnrichment = source.enrichment_scope === 'all'
    const assessment = isFirstEnrichment ? getMomentAssessment(enrichment) : {}
    if (isFirstEnrichment) replaceQuotes(source.id, validateMomentQuotes(text, enrichment.quotes), now)
    updateRow('moments', source.id, { ...assessment, content, enrichment_status: 'enriched' }, now)
    return true
  })()
  if (isWritten) notifyLocalWrite('moment enrichment')
  return isWritten
}

function addThreadLinks(text: string, { threads }: EnrichmentSource, annotations: EnrichmentAnchor[]): string {
  const threadIdByKey = new Map(threads.map(({ id }, index) => [getThreadKey(index), id]))
  const validAnchors = constrainEnrichmentAnchors(text, threads, annotations)
  const links = validAnchors.flatMap(({ thread_key, anchor_text }) => {
    const threadId = threadIdByKey.get(thread_key)
    return threadId ? [{ threadId, anchorText: anchor_text }] : []
  })
  return applyMaterializedMomentThreadAnnotationCandidates(text, links).content
}

function saveRelationAssessments({ id, threads }: EnrichmentSource, relations: RelationAssessment[], now: string) {
  const assessmentByThreadKey = new Map(relations.map((relation) => [relation.thread_key, relation]))
  if (relations.length !== threads.length || assessmentByThreadKey.size !== threads.length) {
    throw new Error('Incomplete relation enrichment')
  }
  const updateRelation = getDatabase().prepare(`
    update relations set significance_score = ?, tags = ?, updated_at = ?, sync_status = 'dirty'
    where moment_id = ? and thread_id = ? and deleted_at is null`)
  for (const [index, thread] of threads.entries()) {
    const { significance_score, tags } = assessmentByThreadKey.get(getThreadKey(index)) ?? {}
    if (!isScore(significance_score)) throw new Error('Invalid relation enrichment')
    updateRelation.run(significance_score, JSON.stringify(RelationTagsSchema.parse(tags)), now, id, thread.id)
  }
}

function replaceQuotes(momentId: string, quotes: string[], now: string) {
  softDeleteQuotesByMomentIds([momentId], now)
  createQuotesForMoment({ momentId, contents: quotes, updatedAt: now })
}

function getMomentAssessment({ score, quotes, emotion_tags }: Enrichment): Partial<MomentRow> {
  if (!isScore(score) || !Array.isArray(quotes)) throw new Error('Incomplete enrichment')
  return {
    significance_score: score,
    significance: significanceScoreToLegacySignificance(score),
    emotion_tags: MomentEmotionTagsSchema.parse(emotion_tags),
  }
}

const isScore = (score: unknown): score is number => typeof score === 'number' && score >= 0 && score <= 1

export interface ImageMatch {
  momentId: string | null
  threadIds: string[]
}

/**
 * Links an image to its moment and its threads. Returns false and stores nothing if the image, or the moments and
 * threads of its entry, have changed since `source` was read.
 */
export function applyImageAnalysis(source: ImageSource, match: ImageMatch): boolean {
  const now = nextWriteTime()
  const stored = getDatabase().transaction(() => {
    if (!isSameSource(source, getImageSource(source.id))) return null
    validateImageMatch(source, match)
    replaceImageLinks(source.id, match, now)
    updateRow('entry_attachments', source.id, { analysis_status: 'analyzed' }, now)
    const hasFailedBefore = forgetFailedImage(source.id)
    return { staleMonths: hasFailedBefore ? markChapterWithoutImageStale(source.entry_id, now) : [] }
  })()
  if (!stored) return false
  notifyLocalWrite('image matching', stored.staleMonths)
  return true
}

/**
 * Marks the chapter of the entry's month as outdated, because it was written without this image. Chapters don't wait
 * for images that couldn't be matched with a moment.
 */
function markChapterWithoutImageStale(entryId: string, now: string): SynthesisPeriod[] {
  const entryDate = getEntryDateById(entryId)
  return entryDate ? markSynthesesStaleForEntryDatesInTransaction([entryDate], now) : []
}

/** Throws if a model has chosen a moment or a thread that it wasn't shown. */
function validateImageMatch({ moments, threads }: ImageSource, { momentId, threadIds }: ImageMatch) {
  const isKnownMoment = momentId === null || moments.some(({ id }) => id === momentId)
  if (!isKnownMoment) throw new Error('Unknown image moment')
  const areKnownThreads = threadIds.every((threadId) => threads.some(({ id }) => id === threadId))
  if (!areKnownThreads) throw new Error('Unknown image thread')
}

function replaceImageLinks(attachment_id: string, { momentId, threadIds }: ImageMatch, now: string) {
  softDeleteAttachmentLinksByAttachmentIds([attachment_id], now)
  if (momentId !== null) insertRow('moment_attachments', { moment_id: momentId, attachment_id }, now)
  for (const thread_id of new Set(threadIds)) insertRow('thread_attachments', { thread_id, attachment_id }, now)
}
