/**
 * Stores the moments that a model found in an entry. A moment is an event of that day. The new moments replace
 * everything that an earlier analysis made from this entry. Nothing is stored if the entry has changed since the model
 * read it. Later, `staged-analysis.ts` links the moments to threads, which are recurring subjects such as a person or a
 * hobby.
 *
 * This file can also store threads, their profiles, quotes, and links to images, but no caller passes these yet. Today,
 * `staged-analysis.ts`, `thread-profiles.ts` and `derived-analysis-jobs.ts` store them.
 */

import type { EntryRow } from '#db/records/journal.ts'
import { fromStoredRow, type Stored } from '#db/records/stored.ts'
import {
  type AttachmentAssignment,
  type PreparedMaterialization,
  type PreparedMoment,
  type ThreadRename,
  type ThreadSnapshot,
  validatePreparedMaterialization,
} from '#services/analysis/prepared-materialization.ts'
import type { DayKey } from '#shared/day-key.ts'
import { normalizeMomentSignificanceScore } from '#shared/memory-vocabulary.ts'
import { buildMomentThreadReferences, materializeMomentThreadAnnotations } from '#shared/moment-thread-annotations.ts'
import { getDatabase } from '../db/connection.ts'
import { AnalysisInputChangedError } from './analysis-input-changed.ts'
import { completeAnalysis, findRunningAttemptId } from './analysis-status.ts'
import { applyHistoricalRelations, capitalized, createThreadInTransaction } from './analysis-threads.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { invalidateEntryImages } from './invalidation.ts'
import { createStaleMomentEmbedding } from './moment-embeddings.ts'
import { deleteMomentsByEntryId } from './moments.ts'
import { createQuotesForMoment } from './quotes.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, tombstoneRowsBy, updateRow } from './records.ts'
import { writeAnalysisCheckpoint } from './staged-analysis.ts'
import { getDatesOfThread } from './threads.ts'

const MAX_QUOTES_PER_MOMENT = 3

/** An entry as the model read it, and the id of the analysis attempt. */
export interface AnalysisAttempt {
  content: string
  entryDate: DayKey
  attemptId: string
}

export interface MaterializationResult {
  touchedThreadIds: string[]
  /** The moments that were newly linked to each thread, without those of the analysed entry. */
  momentIdsByThread: Map<string, Set<string>>
}

/**
 * Replaces the moments of an entry with those of the payload. If `attempt` is given, the new moments still have to be
 * linked to threads. If it is missing, or if there are no moments, the analysis of the entry is marked as done.
 */
export function applyAnalysisMaterialization(
  entryId: string,
  payload: PreparedMaterialization,
  attempt?: AnalysisAttempt,
): MaterializationResult {
  validatePreparedMaterialization(payload)
  const now = nextWriteTime()
  const mustWaitForThreads = attempt !== undefined && payload.moments.length > 0
  const { staleMonths, ...result } = getDatabase().transaction(() => {
    const entry = getFinishedEntry(entryId)
    assertInputIsUnchanged(entry, payload.core, attempt)
    tombstoneRowsBy('relations', 'entry_id', [entryId], now)
    deleteMomentsByEntryId(entryId, now)
    if (payload.core) invalidateEntryImages([entryId], now)

    const entryDate = entry.entry_date
    const affectedDates = new Set([entryDate])
    const { threadIdByRef, changedThreadIds } = saveThreads(payload, affectedDates, now)
    const linkingStatus = mustWaitForThreads ? 'pending' : 'done'
    const entryOfMoments = { entryId, entryDate, threadIdByRef, linkingStatus } as const
    const { momentIds, linkedThreadIds } = saveMoments(payload, entryOfMoments, now)
    const newThreadRefs = new Set(payload.newThreads.map(({ ref }) => ref))
    const relationOptions = { allowedRefs: newThreadRefs, threadIdByRef, currentEntryId: entryId, affectedDates }
    const addedRelations = applyHistoricalRelations(payload.historicalRelations ?? [], relationOptions, now)

    if (mustWaitForThreads) writeAnalysisCheckpoint(entryId, attempt, momentIds)
    else completeAnalysis(entryId, now)
    const touchedThreadIds = new Set([...changedThreadIds, ...linkedThreadIds, ...addedRelations.touchedThreadIds])
    return {
      touchedThreadIds: [...touchedThreadIds],
      momentIdsByThread: addedRelations.momentIdsByThread,
      staleMonths: markSynthesesStaleForEntryDatesInTransaction([...affectedDates], now),
    }
  })()
  notifyLocalWrite('analysis materialization', staleMonths)
  return result
}

function getFinishedEntry(entryId: string): EntryRow {
  const stored = getDatabase()
    .prepare<[string], Stored<EntryRow>>('select * from entries where id = ? and is_finished and deleted_at is null')
    .get(entryId)
  if (!stored) throw new AnalysisInputChangedError('Entry was deleted or reopened before analysis completed')
  return fromStoredRow(stored)
}

/** Throws if the journal has changed since the model read it, or if the entry is already being analysed again. */
function assertInputIsUnchanged(entry: EntryRow, core: PreparedMaterialization['core'], attempt?: AnalysisAttempt) {
  const { id: entryId, content, entry_date } = entry
  if (attempt && (content !== attempt.content || entry_date !== attempt.entryDate)) {
    throw new AnalysisInputChangedError('Entry content or date changed during analysis')
  }
  if (core && content !== core.entryContent) {
    throw new AnalysisInputChangedError('Entry content changed during analysis')
  }
  if (core?.threadSnapshot && !isThreadCatalogUnchanged(core.threadSnapshot)) {
    throw new AnalysisInputChangedError('Thread catalog changed during analysis')
  }
  for (const attemptId of [attempt?.attemptId, core?.attemptId]) {
    if (attemptId && findRunningAttemptId(entryId) !== attemptId) {
      throw new AnalysisInputChangedError('Analysis attempt was superseded')
    }
  }
}

/**
 * Returns whether the threads are still as the model saw them. Doesn't compare `updated_at`, because sync changes it
 * even if the thread stays the same.
 */
function isThreadCatalogUnchanged(snapshot: ThreadSnapshot[]): boolean {
  const threads = getDatabase()
    .prepare<[], ThreadSnapshot>('select id, name, type, summary from threads where deleted_at is null')
    .all()
  const shownThreads = new Map(snapshot.map((thread) => [thread.id, thread]))
  return (
    threads.length === snapshot.length &&
    threads.every(({ id, name, type, summary }) => {
      const shownThread = shownThreads.get(id)
      return shownThread?.name === name && shownThread.type === type && shownThread.summary === summary
    })
  )
}

/**
 * Creates and renames threads, and stores their summaries. If a thread is renamed, the days of its moments are added to
 * `affectedDates`.
 */
function saveThreads(
  payload: PreparedMaterialization,
  affectedDates: Set<DayKey>,
  now: string,
): { threadIdByRef: Map<string, string>; changedThreadIds: string[] } {
  const threadIdByRef = createThreads(payload, now)
  if (payload.core) saveThreadSummaries(payload.core.summaryUpdates, threadIdByRef, now)
  const renamedThreadIds = applyRenames(payload, affectedDates, now)
  const newThreadIds = payload.newThreads.flatMap(({ ref }) => threadIdByRef.get(ref) ?? [])
  return { threadIdByRef, changedThreadIds: [...renamedThreadIds, ...newThreadIds] }
}

/**
 * Creates the new threads. Returns a map from the `ref` of each thread to its id. The `ref` of a new thread is a
 * temporary name such as "N1". The `ref` of an existing thread is its id.
 */
function createThreads({ newThreads }: PreparedMaterialization, now: string): Map<string, string> {
  const existingIds = getDatabase().prepare<[], string>('select id from threads where deleted_at is null').pluck().all()
  const threadIdByRef = new Map(existingIds.map((id) => [id, id]))
  for (const thread of newThreads) {
    if (threadIdByRef.has(thread.ref)) throw new Error(`Duplicate thread ref: ${thread.ref}`)
    threadIdByRef.set(thread.ref, createThreadInTransaction(thread, now))
  }
  return threadIdByRef
}

function saveThreadSummaries(
  updates: { threadRef: string; summary: string | null }[],
  threadIdByRef: Map<string, string>,
  now: string,
) {
  const readSummary = getDatabase()
    .prepare<[string], string | null>('select summary from threads where id = ? and deleted_at is null')
    .pluck()
  for (const { threadRef, summary } of updates) {
    const threadId = threadIdByRef.get(threadRef)
    if (!threadId) throw new Error('Unresolved summary thread')
    const currentSummary = readSummary.get(threadId)
    if (currentSummary === undefined) throw new AnalysisInputChangedError('Summary thread is no longer active')
    if (summary !== null && summary !== currentSummary) updateRow('threads', threadId, { summary }, now)
  }
}

/** Renames threads and returns their ids. Adds the days of their moments to `affectedDates`. */
function applyRenames({ newThreads, curation }: PreparedMaterialization, affectedDates: Set<DayKey>, now: string) {
  validateFinalThreadNames(newThreads, curation.renames)
  const findLiveThread = getDatabase().prepare('select 1 from threads where id = ? and deleted_at is null')
  for (const { threadId, name } of curation.renames) {
    if (!findLiveThread.get(threadId))
      throw new AnalysisInputChangedError('Renamed thread changed before materialization')
    for (const date of getDatesOfThread(threadId)) affectedDates.add(date)
    updateRow('threads', threadId, { name: capitalized(name) }, now)
  }
  return curation.renames.map(({ threadId }) => threadId)
}

/**
 * Throws if a new or renamed thread would have the same name as another thread. The names of all other threads aren't
 * checked: two older threads with the same name must not block every later analysis.
 */
function validateFinalThreadNames(createdThreads: { name: string }[], renames: ThreadRename[]) {
  if (createdThreads.length + renames.length === 0) return
  const newNames = new Map(renames.map(({ threadId, name }) => [threadId, name]))
  const storedThreads = getDatabase()
    .prepare<[], { id: string; name: string | null }>('select id, name from threads where deleted_at is null')
    .all()
  const finalNames = storedThreads.map(({ id, name }) => normalizeName(newNames.get(id) ?? name ?? ''))
  for (const { name } of [...createdThreads, ...renames]) {
    const threadsWithThisName = finalNames.filter((finalName) => finalName === normalizeName(name))
    if (threadsWithThisName.length > 1) throw new Error('Duplicate final thread name')
  }
}

const normalizeName = (name: string) => name.trim().toLowerCase().replace(/\s+/g, ' ')

/** Creates the moments of an entry and links them to threads. Also links the entry's images to moments and threads. */
function saveMoments(
  { moments, attachmentAssignments = [] }: PreparedMaterialization,
  entry: EntryOfMoment,
  now: string,
): { momentIds: string[]; linkedThreadIds: string[] } {
  const createdMoments = moments.map((moment) => createMomentInTransaction(moment, entry, now))
  const momentIds = createdMoments.map(({ id }) => id)
  createAttachmentLinksInTransaction(attachmentAssignments, { ...entry, momentIds }, now)
  return { momentIds, linkedThreadIds: createdMoments.flatMap((moment) => moment.linkedThreadIds) }
}

interface EntryOfMoment {
  entryId: string
  entryDate: DayKey
  threadIdByRef: Map<string, string>
  /** "pending" if the moment still has to be linked to threads. */
  linkingStatus: 'pending' | 'done'
}

function createMomentInTransaction(
  moment: PreparedMoment,
  entry: EntryOfMoment,
  now: string,
): { id: string; linkedThreadIds: string[] } {
  const threadIdByKey = getThreadIdsByMarkerKey(moment.relatedThreadRefs, entry.threadIdByRef)
  const id = insertRow('moments', toMomentColumns(moment, entry, threadIdByKey), now)
  const quotes = [...new Set(moment.quotes)].filter((quote) => quote.trim()).slice(0, MAX_QUOTES_PER_MOMENT)
  createQuotesForMoment({ momentId: id, contents: quotes, updatedAt: now })
  createStaleMomentEmbedding(id, now)
  const linkedThreadIds = [...new Set(threadIdByKey.values())]
  for (const thread_id of linkedThreadIds) {
    insertRow('relations', { moment_id: id, thread_id, entry_id: entry.entryId }, now)
  }
  return { id, linkedThreadIds }
}

function toMomentColumns(
  moment: PreparedMoment,
  { entryId, entryDate, linkingStatus }: EntryOfMoment,
  threadIdByKey: Map<string, string>,
) {
  const hasThreads = threadIdByKey.size > 0
  return {
    entry_id: entryId,
    date: entryDate,
    name: capitalized(moment.name),
    summary: moment.summary,
    // Markers such as "[[T1|my sister]]" become links to threads. If the moment has no threads, such text was written
    // by the user, so it stays as it is.
    content: hasThreads ? materializeMomentThreadAnnotations(moment.content, threadIdByKey) : moment.content,
    description: moment.legacyDescription,
    significance: moment.significance,
    significance_score: normalizeMomentSignificanceScore(null, moment.significance),
    discovery_status: linkingStatus,
    linking_status: linkingStatus,
  }
}

/** Returns a map from keys to thread ids. In a moment's text, a key such as "T1" stands for a thread. */
function getThreadIdsByMarkerKey(threadRefs: string[], threadIdByRef: Map<string, string>): Map<string, string> {
  const threadIdByKey = new Map<string, string>()
  for (const { key, name: ref } of buildMomentThreadReferences(threadRefs)) {
    const threadId = threadIdByRef.get(ref)
    if (!threadId) throw new Error(`Unresolved thread ref: ${ref}`)
    threadIdByKey.set(key, threadId)
  }
  return threadIdByKey
}

function createAttachmentLinksInTransaction(
  assignments: AttachmentAssignment[],
  entry: { entryId: string; momentIds: string[]; threadIdByRef: Map<string, string> },
  now: string,
) {
  const imageIds = getDatabase()
    .prepare<[string], string>(`
      select id from entry_attachments where entry_id = ? and attachment_type = 'image' and deleted_at is null`)
    .pluck()
    .all(entry.entryId)
  for (const { attachmentId: attachment_id, momentIndex, threadRefs } of assignments) {
    const moment_id = entry.momentIds[momentIndex]
    if (!imageIds.includes(attachment_id) || !moment_id) {
      throw new AnalysisInputChangedError('Image attachment changed before materialization')
    }
    insertRow('moment_attachments', { moment_id, attachment_id }, now)
    const threadIds = threadRefs.map((ref) => {
      const threadId = entry.threadIdByRef.get(ref)
      if (!threadId) throw new Error(`Unresolved attachment thread ref: ${ref}`)
      return threadId
    })
    for (const thread_id of new Set(threadIds)) insertRow('thread_attachments', { thread_id, attachment_id }, now)
  }
}
