/**
 * Reads and writes the profiles of threads. A profile is the `summary` of a thread, and tells an AI model what the
 * thread is about. A profile is written when a thread has none yet, or when moments have been added to the thread since
 * its profile was written.
 */

import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import { validateThreadProfile } from '#services/ai/thread-profile.ts'
import { isSameMomentText } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

/**
 * A moment that the AI reads to write a thread's profile. Without `content`, the AI gets only the name and the summary.
 */
export interface ThreadEvidence extends Pick<MomentRow, 'id' | 'name' | 'summary' | 'date'> {
  content?: string | null
}

/**
 * A thread as it was sent to the AI, which writes its profile. When the profile arrives, this copy is compared with the
 * stored thread to find out whether the thread has changed in the meantime.
 */
export interface ThreadProfileSource extends Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'> {
  relationIds: string[]
  evidence: ThreadEvidence[]
}

export const HAS_NO_PROFILE = `trim(coalesce(threads.summary, '')) = ''`

/**
 * SQL for the moments that the profile of a thread can be based on: those of finished entries. Use it after `from`.
 * Entries are joined by their date, because an index on the date also contains `is_finished`. Without the index, SQLite
 * would have to read the whole text of each entry to get to this column.
 */
const MOMENTS_OF_THREAD = `
  relations
  cross join moments on moments.id = moment_id and moments.deleted_at is null
  cross join entries on entry_date = moments.date and entries.id = moments.entry_id and entries.deleted_at is null
    and is_finished
  where thread_id = threads.id and relations.deleted_at is null`

export function findThreadIdsWithDueProfile(): string[] {
  const hasNewMoments = `id in (
    select gained_relations.thread_id from gained_relations cross join relations on relations.id = relation_id
    where deleted_at is null and entry_id not in ${RESERVED_FOR_OTHER_DEVICES})`
  const hasMoments = `exists (
    select 1 from ${MOMENTS_OF_THREAD} and moments.entry_id not in ${RESERVED_FOR_OTHER_DEVICES})`
  return getDatabase()
    .prepare<{ refused: string }, string>(`
      select id from threads
      where deleted_at is null and id not in (select value from json_each(@refused))
        and id not in ${RESERVED_FOR_OTHER_DEVICES}
        and (${hasNewMoments} or (${HAS_NO_PROFILE} and ${hasMoments}))`)
    .pluck()
    .all({ refused: getPostponedThreadIdsAsJson() })
}

/**
 * The AI gets at most this many moments of a thread. More wouldn't fit into a request, even if only their names and
 * summaries are sent.
 */
const MAX_EVIDENCE = 400

/**
 * Returns what the AI needs to write the profile of a thread, or null if the thread has been deleted. `evidence`
 * contains the moments that the present profile doesn't include yet, ordered by date and without their texts. If there
 * are too many, it contains only the latest. `newlyLinkedIds` are moments that have just been linked to the thread.
 */
export function readThreadProfileSource(threadId: string, newlyLinkedIds: string[] = []): ThreadProfileSource | null {
  const thread = getDatabase()
    .prepare<[string], Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'>>(`
      select id, name, type, summary from threads where id = ? and deleted_at is null`)
    .get(threadId)
  if (!thread) return null
  const evidence = readThreadSummaryEvidence(threadId, newlyLinkedIds)
  return { ...thread, relationIds: readRelationIds(threadId), evidence }
}

function readThreadSummaryEvidence(threadId: string, newlyLinkedIds: string[]): ThreadEvidence[] {
  const isNotInProfileYet = `(
    ${HAS_NO_PROFILE} or relations.id in (select relation_id from gained_relations)
    or moment_id in (select value from json_each(@newlyLinked)))`
  const latestMomentIds = `
    select moments.id from threads cross join ${MOMENTS_OF_THREAD} and threads.id = @threadId and ${isNotInProfileYet}
    order by moments.date desc, moments.id desc limit ${MAX_EVIDENCE}`
  return getDatabase()
    .prepare<{ threadId: string; newlyLinked: string }, ThreadEvidence>(`
      select id, name, summary, date from moments where id in (${latestMomentIds}) order by date, id`)
    .all({ threadId, newlyLinked: JSON.stringify(newlyLinkedIds) })
}

export function readMomentText(momentId: string): string | null {
  const content = getDatabase()
    .prepare<[string], string | null>('select content from moments where id = ?')
    .pluck()
    .get(momentId)
  return content ?? null
}

function readRelationIds(threadId: string): string[] {
  return getDatabase()
    .prepare<[string], string>('select id from relations where thread_id = ? and deleted_at is null order by id')
    .pluck()
    .all(threadId)
}

/**
 * Stores the profile of a thread. Returns false and stores nothing if the thread has changed since the AI received it.
 */
export function saveThreadProfile(source: ThreadProfileSource, profile: string): boolean {
  const summary = validateThreadProfile(profile)
  const isSaved = getDatabase()
    .transaction(() => {
      if (!isSourceUnchanged(source)) return false
      updateRow('threads', source.id, { summary }, nextWriteTime())
      return true
    })
    .immediate()
  if (isSaved) notifyLocalWrite('thread profile')
  return isSaved
}

/**
 * Returns whether the thread and its moments are still the same as when they were sent to the AI. Compares their values
 * and not `updated_at`, because a push changes the `updated_at` of each pushed row.
 */
function isSourceUnchanged({ id, name, type, summary, relationIds, evidence }: ThreadProfileSource): boolean {
  const thread = getDatabase()
    .prepare<[string], Pick<ThreadRow, 'name' | 'type' | 'summary'>>(`
      select name, type, summary from threads where id = ? and deleted_at is null`)
    .get(id)
  const hasSameProfile = (thread?.summary || null) === (summary || null)
  if (thread?.name !== name || thread.type !== type || !hasSameProfile) return false
  const hasSameRelations = readRelationIds(id).join() === relationIds.join()
  if (!hasSameRelations) return false
  const selectMoment = getDatabase().prepare<[string], Required<ThreadEvidence>>(`
    select id, name, summary, date, content from moments where id = ? and deleted_at is null`)
  return evidence.every((sentMoment) => {
    const moment = selectMoment.get(sentMoment.id)
    return moment !== undefined && isSameEvidence(moment, sentMoment)
  })
}

function isSameEvidence(moment: Required<ThreadEvidence>, sentMoment: ThreadEvidence): boolean {
  const { name, summary, date, content } = sentMoment
  if (moment.name !== name || moment.summary !== summary || moment.date !== date) return false
  const wasTextSent = content !== undefined
  return !wasTextSent || isSameMomentText(moment.content, content)
}

/** Threads for which the AI gave no usable profile, with the relations that they had then. Only kept in memory. */
const postponedProfiles = new Map<string, { relationIds: string[]; until: number }>()

/**
 * Postpones the profile of a thread: it isn't requested again for `durationMs`, unless the thread gains a moment. Until
 * then, other work doesn't wait for this profile.
 */
export function postponeThreadProfile({ id, relationIds }: ThreadProfileSource, durationMs: number): void {
  postponedProfiles.set(id, { relationIds, until: Date.now() + durationMs })
}

/** Returns the ids of threads whose profiles are not requested for now, as a JSON text for SQL statements. */
export function getPostponedThreadIdsAsJson(): string {
  removeExpiredPostponements()
  return JSON.stringify([...postponedProfiles.keys()])
}

function removeExpiredPostponements(): void {
  for (const [threadId, { relationIds, until }] of postponedProfiles) {
    const hasNewRelation = readRelationIds(threadId).some((id) => !relationIds.includes(id))
    const isExpired = until <= Date.now()
    if (hasNewRelation || isExpired) postponedProfiles.delete(threadId)
  }
}
