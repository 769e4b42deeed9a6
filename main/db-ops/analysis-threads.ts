/**
 * Creates threads and links moments to them, as part of the analysis. Call the functions that write inside a
 * transaction.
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

export interface RelationsAdded {
  /** All threads of the given relations, even if the moment was already linked to the thread. */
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

/**
 * Links moments to threads. `threadIdByRef` translates the refs by which a model named the threads into their ids. Adds
 * the days of all these moments to `affectedDates`. Throws for a moment of `currentEntryId`, because that entry's
 * moments have already been linked.
 */
export function applyHistoricalRelations(
  relations: HistoricalRelation[],
  options: {
    allowedRefs: ReadonlySet<string>
    threadIdByRef: ReadonlyMap<string, string>
    currentEntryId?: string
    affectedDates: Set<DayKey>
  },
  now: string,
): RelationsAdded {
  const { allowedRefs, threadIdByRef, currentEntryId, affectedDates } = options
  const added: RelationsAdded = { touchedThreadIds: new Set(), momentIdsByThread: new Map() }
  const pairs = new Set<string>()
  const anchors = new Map<string, { threadId: string; anchorText: string }[]>()
  for (const { momentId, threadRef, anchorText } of relations) {
    if (!allowedRefs.has(threadRef)) {
      throw new Error(`Historical relation targets a non-new thread ref: ${threadRef}`)
    }
    const threadId = threadIdByRef.get(threadRef)
    if (!threadId) throw new Error(`Unresolved historical thread ref: ${threadRef}`)
    if (pairs.has(`${momentId} ${threadId}`)) throw new Error('Duplicate historical moment/thread relation')
    pairs.add(`${momentId} ${threadId}`)

    const moment = findMomentOfFinishedEntry(momentId)
    if (!moment) throw new AnalysisInputChangedError(`Historical moment changed before materialization: ${momentId}`)
    if (moment.entry_id === currentEntryId) {
      throw new AnalysisInputChangedError('Other-moment relation must reference another active entry')
    }
    affectedDates.add(moment.date)
    added.touchedThreadIds.add(threadId)
    if (!hasRelation(momentId, threadId)) {
      insertRow('relations', { moment_id: momentId, thread_id: threadId, entry_id: moment.entry_id }, now)
      added.momentIdsByThread.set(threadId, (added.momentIdsByThread.get(threadId) ?? new Set()).add(momentId))
    }
    if (anchorText) anchors.set(momentId, [...(anchors.get(momentId) ?? []), { threadId, anchorText }])
  }
  const gaining = [...added.momentIdsByThread.values()].flatMap((momentIds) => [...momentIds])
  if (gaining.length > 0) invalidateMomentRelations(gaining, now)
  for (const [momentId, candidates] of anchors) addThreadLinks(momentId, candidates, now)
  return added
}

export type FinishedMoment = Pick<MomentRow, 'id' | 'entry_id' | 'date' | 'name' | 'summary' | 'content'>

/** Returns a moment, or null if its entry isn't finished. Only moments of finished entries can be linked to threads. */
export function findMomentOfFinishedEntry(momentId: string): FinishedMoment | null {
  const moment = getDatabase()
    .prepare<[string], FinishedMoment>(`
      select id, entry_id, date, name, summary, content from moments where id = ? and deleted_at is null
        and exists (select 1 from entries where id = entry_id and is_finished and deleted_at is null)`)
    .get(momentId)
  return moment ?? null
}

/** Returns whether any other finished entry has moments. */
export function hasMomentsBesides(entryIds: string[]): boolean {
  const moment = getDatabase().prepare(`
    select 1 from moments join entries on entries.id = entry_id
    where moments.deleted_at is null and is_finished and entries.deleted_at is null
      and entries.id not in (select value from json_each(?)) limit 1`)
  return moment.get(JSON.stringify(entryIds)) !== undefined
}

function hasRelation(momentId: string, threadId: string): boolean {
  const relation = getDatabase().prepare(
    'select 1 from relations where moment_id = ? and thread_id = ? and deleted_at is null',
  )
  return relation.get(momentId, threadId) !== undefined
}

function addThreadLinks(momentId: string, candidates: { threadId: string; anchorText: string }[], now: string) {
  const before = getDatabase()
    .prepare<[string], string | null>('select content from moments where id = ?')
    .pluck()
    .get(momentId)
  const { content, ...skipped } = applyMaterializedMomentThreadAnnotationCandidates(before ?? '', candidates)
  if (skipped.invalidAnnotationCount + skipped.duplicateThreadIdCount > 0) {
    log.warn('Historical annotations contained stale or conflicting anchors', { momentId, ...skipped })
  }
  if (content !== (before ?? '')) updateRow('moments', momentId, { content }, now)
}
