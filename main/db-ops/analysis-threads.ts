/**
 * Creates threads, which are recurring subjects such as a person or a hobby, and links moments to them. Functions that
 * write must be called inside a transaction.
 */

import type { MomentRow } from '#db/records/memory.ts'
import type { HistoricalRelation, NewThread } from '#services/analysis/prepared-materialization.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import { applyMaterializedMomentThreadAnnotationCandidates } from '#shared/moment-thread-annotations.ts'
import { getDatabase } from '../db/connection.ts'
import { AnalysisInputChangedError } from './analysis-input-changed.ts'
import { invalidateMomentRelations } from './invalidation.ts'
import { insertRow, updateRow } from './records.ts'

const log = createLogger('DB:Analysis')

export interface AddedRelations {
  /** The threads of all given relations, including relations that already existed. */
  touchedThreadIds: Set<string>
  /** For each thread, the moments that were newly linked to it. */
  momentIdsByThread: Map<string, Set<string>>
}

/** Creates a thread and returns its id. The thread's profile (`summary`) is written later. */
export function createThreadInTransaction({ name, type }: Omit<NewThread, 'ref'>, now: string): string {
  return insertRow('threads', { name: capitalized(name), type, summary: '' }, now)
}

export function capitalized(name: string): string {
  return name.trim().replace(/^./u, (first) => first.toUpperCase())
}

interface HistoricalRelationOptions {
  /** The refs of the threads that moments may be linked to. A ref is the name that a model used for a thread. */
  allowedRefs: ReadonlySet<string>
  threadIdByRef: ReadonlyMap<string, string>
  /** The moments of this entry have already been linked, and must not occur in the relations. */
  currentEntryId?: string
  /** The days of the linked moments are added to this set. */
  affectedDates: Set<DayKey>
}

/** Words in a moment's text that become a link to a thread. */
interface ThreadLink {
  threadId: string
  anchorText: string
}

/**
 * Links existing moments to threads. If a relation has an `anchorText`, these words in the moment's text become a link
 * to the thread.
 */
export function applyHistoricalRelations(
  relations: HistoricalRelation[],
  options: HistoricalRelationOptions,
  now: string,
): AddedRelations {
  const checkedRelations = checkHistoricalRelations(relations, options)
  for (const { moment } of checkedRelations) options.affectedDates.add(moment.date)
  const momentIdsByThread = addMissingRelations(checkedRelations, now)
  const newlyLinkedMomentIds = [...momentIdsByThread.values()].flatMap((momentIds) => [...momentIds])
  if (newlyLinkedMomentIds.length > 0) invalidateMomentRelations(newlyLinkedMomentIds, now)
  for (const [momentId, links] of groupLinksByMoment(checkedRelations)) addThreadLinks(momentId, links, now)
  return { touchedThreadIds: new Set(checkedRelations.map(({ threadId }) => threadId)), momentIdsByThread }
}

interface CheckedRelation {
  moment: MomentOfFinishedEntry
  threadId: string
  anchorText: HistoricalRelation['anchorText']
}

/**
 * Finds the moment and the thread of each relation. Throws if one of them is missing or may not be linked, or if a
 * relation occurs twice.
 */
function checkHistoricalRelations(
  relations: HistoricalRelation[],
  options: HistoricalRelationOptions,
): CheckedRelation[] {
  const checkedRelations: CheckedRelation[] = []
  const seenRelations = new Set<string>()
  for (const { momentId, threadRef, anchorText } of relations) {
    const threadId = getAllowedThreadId(threadRef, options)
    const relationKey = `${momentId} ${threadId}`
    if (seenRelations.has(relationKey)) throw new Error('Duplicate historical moment/thread relation')
    seenRelations.add(relationKey)
    const moment = getMomentOfOtherEntry(momentId, options.currentEntryId)
    checkedRelations.push({ moment, threadId, anchorText })
  }
  return checkedRelations
}

/** Stores the relations that don't exist yet. Returns the newly linked moments of each thread. */
function addMissingRelations(relations: CheckedRelation[], now: string): Map<string, Set<string>> {
  const momentIdsByThread = new Map<string, Set<string>>()
  for (const { moment, threadId } of relations) {
    if (hasRelation(moment.id, threadId)) continue
    insertRow('relations', { moment_id: moment.id, thread_id: threadId, entry_id: moment.entry_id }, now)
    const momentIds = momentIdsByThread.get(threadId) ?? new Set()
    momentIdsByThread.set(threadId, momentIds.add(moment.id))
  }
  return momentIdsByThread
}

function groupLinksByMoment(relations: CheckedRelation[]): Map<string, ThreadLink[]> {
  const linksByMoment = new Map<string, ThreadLink[]>()
  for (const { moment, threadId, anchorText } of relations) {
    if (!anchorText) continue
    const links = linksByMoment.get(moment.id) ?? []
    linksByMoment.set(moment.id, [...links, { threadId, anchorText }])
  }
  return linksByMoment
}

function getAllowedThreadId(threadRef: string, { allowedRefs, threadIdByRef }: HistoricalRelationOptions): string {
  if (!allowedRefs.has(threadRef)) throw new Error(`Historical relation targets a non-new thread ref: ${threadRef}`)
  const threadId = threadIdByRef.get(threadRef)
  if (!threadId) throw new Error(`Unresolved historical thread ref: ${threadRef}`)
  return threadId
}

function getMomentOfOtherEntry(momentId: string, currentEntryId: string | undefined): MomentOfFinishedEntry {
  const moment = findMomentOfFinishedEntry(momentId)
  if (!moment) throw new AnalysisInputChangedError(`Historical moment changed before materialization: ${momentId}`)
  if (moment.entry_id === currentEntryId) {
    throw new AnalysisInputChangedError('Other-moment relation must reference another active entry')
  }
  return moment
}

export type MomentOfFinishedEntry = Pick<MomentRow, 'id' | 'entry_id' | 'date' | 'name' | 'summary' | 'content'>

/** Returns a moment, or null if its entry isn't finished. Only moments of finished entries can be linked to threads. */
export function findMomentOfFinishedEntry(momentId: string): MomentOfFinishedEntry | null {
  const moment = getDatabase()
    .prepare<[string], MomentOfFinishedEntry>(`
      select id, entry_id, date, name, summary, content from moments where id = ? and deleted_at is null
        and exists (select 1 from entries where id = entry_id and is_finished and deleted_at is null)`)
    .get(momentId)
  return moment ?? null
}

export function hasMomentsOfOtherEntries(entryIds: string[]): boolean {
  const findOtherMoment = getDatabase().prepare(`
    select 1 from moments join entries on entries.id = entry_id
    where moments.deleted_at is null and is_finished and entries.deleted_at is null
      and entries.id not in (select value from json_each(?)) limit 1`)
  return findOtherMoment.get(JSON.stringify(entryIds)) !== undefined
}

function hasRelation(momentId: string, threadId: string): boolean {
  const findRelation = getDatabase().prepare(
    'select 1 from relations where moment_id = ? and thread_id = ? and deleted_at is null',
  )
  return findRelation.get(momentId, threadId) !== undefined
}

function addThreadLinks(momentId: string, links: ThreadLink[], now: string) {
  const storedContent = getDatabase()
    .prepare<[string], string | null>('select content from moments where id = ?')
    .pluck()
    .get(momentId)
  const previousContent = storedContent ?? ''
  const { content, ...skippedCounts } = applyMaterializedMomentThreadAnnotationCandidates(previousContent, links)
  const hasSkippedLinks = skippedCounts.invalidAnnotationCount + skippedCounts.duplicateThreadIdCount > 0
  if (hasSkippedLinks) {
    log.warn('Historical annotations contained stale or conflicting anchors', { momentId, ...skippedCounts })
  }
  if (content !== previousContent) updateRow('moments', momentId, { content }, now)
}
