/**
 * A thread's `summary` is its profile: what tells it from all others when a model meets it. It is due while there is none,
 * and whenever the thread has gained moments since it was written.
 */

import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import { validateThreadProfile } from '#services/ai/thread-profile.ts'
import { isSameMomentText } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { RESERVED_FOR_OTHER_DEVICES } from './other-device-reservations.ts'
import { nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'

/** A moment that a profile is written from. Without `content` only its outline was shown. */
export interface ThreadEvidence extends Pick<MomentRow, 'id' | 'name' | 'summary' | 'date'> {
  content?: string | null
}

/** A thread as a model is shown it, to be compared when its answer comes. */
export interface ThreadProfileSource extends Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'> {
  relationIds: string[]
  evidence: ThreadEvidence[]
}

export const HAS_NO_PROFILE = `trim(coalesce(threads.summary, '')) = ''`

/**
 * To follow `from`, for the moments that a thread may be described by. An index tells by its day whether an entry is finished;
 * in its row that stands behind the whole text.
 */
const MOMENTS_OF_THREAD = `
  relations
  cross join moments on moments.id = moment_id and moments.deleted_at is null
  cross join entries on entry_date = moments.date and entries.id = moments.entry_id and entries.deleted_at is null
    and is_finished
  where thread_id = threads.id and relations.deleted_at is null`

/** The threads whose profiles do not know all of their moments. */
export function findDueThreadProfiles(): string[] {
  return getDatabase()
    .prepare<{ refused: string }, string>(`
      select id from threads
      where deleted_at is null and id not in (select value from json_each(@refused)) and id not in ${RESERVED_FOR_OTHER_DEVICES} and (
        id in (
          select gained_relations.thread_id from gained_relations cross join relations on relations.id = relation_id
          where deleted_at is null and entry_id not in ${RESERVED_FOR_OTHER_DEVICES})
        or (${HAS_NO_PROFILE} and exists (
          select 1 from ${MOMENTS_OF_THREAD} and moments.entry_id not in ${RESERVED_FOR_OTHER_DEVICES})))`)
    .pluck()
    .all({ refused: getRefusedProfiles() })
}

/** More would not fit into a request, not even by their names. */
const MAX_EVIDENCE = 400

/**
 * Null for a thread that is gone. Its evidence are the latest moments that the profile does not know, oldest first and without
 * their text. `newlyLinkedIds` are moments that it has just gained.
 */
export function readThreadProfileSource(threadId: string, newlyLinkedIds: string[] = []): ThreadProfileSource | null {
  const thread = getDatabase()
    .prepare<[string], Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'>>(`
      select id, name, type, summary from threads where id = ? and deleted_at is null`)
    .get(threadId)
  if (!thread) return null
  const evidence = getDatabase()
    .prepare<{ threadId: string; newlyLinked: string }, ThreadEvidence>(`
      select id, name, summary, date from moments where id in (
        select moments.id from threads cross join ${MOMENTS_OF_THREAD} and threads.id = @threadId and (
          ${HAS_NO_PROFILE} or relations.id in (select relation_id from gained_relations)
          or moment_id in (select value from json_each(@newlyLinked)))
        order by moments.date desc, moments.id desc limit ${MAX_EVIDENCE})
      order by date, id`)
    .all({ threadId, newlyLinked: JSON.stringify(newlyLinkedIds) })
  return { ...thread, relationIds: readRelationIds(threadId), evidence }
}

export function readMomentText(momentId: string): string | null {
  return (
    getDatabase().prepare<[string], string | null>('select content from moments where id = ?').pluck().get(momentId) ??
    null
  )
}

function readRelationIds(threadId: string): string[] {
  return getDatabase()
    .prepare<[string], string>('select id from relations where thread_id = ? and deleted_at is null order by id')
    .pluck()
    .all(threadId)
}

/** Answers false, and writes nothing, when the thread is no longer what the model was shown. */
export function saveThreadProfile(source: ThreadProfileSource, profile: string): boolean {
  const summary = validateThreadProfile(profile)
  const isWritten = getDatabase()
    .transaction(() => {
      if (!isCurrent(source)) return false
      updateRow('threads', source.id, { summary }, nextWriteTime())
      return true
    })
    .immediate()
  if (isWritten) notifyLocalWrite('thread profile')
  return isWritten
}

/** Never by times: a push gives every row a new one. */
function isCurrent({ id, name, type, summary, relationIds, evidence }: ThreadProfileSource): boolean {
  const thread = getDatabase()
    .prepare<[string], Pick<ThreadRow, 'name' | 'type' | 'summary'>>(`
      select name, type, summary from threads where id = ? and deleted_at is null`)
    .get(id)
  if (thread?.name !== name || thread.type !== type || (thread.summary || null) !== (summary || null)) return false
  if (readRelationIds(id).join() !== relationIds.join()) return false
  const readMoment = getDatabase().prepare<[string], Required<ThreadEvidence>>(`
    select id, name, summary, date, content from moments where id = ? and deleted_at is null`)
  return evidence.every((shown) => {
    const moment = readMoment.get(shown.id)
    return (
      moment?.name === shown.name &&
      moment.summary === shown.summary &&
      moment.date === shown.date &&
      (shown.content === undefined || isSameMomentText(moment.content, shown.content))
    )
  })
}

/** Threads for which no model found a usable profile, with the relations that they had then. In memory only. */
const refusals = new Map<string, { relationIds: string[]; until: number }>()

/** For so long it is not asked for again, and nothing waits for it, unless the thread gains a moment. */
export function refuseThreadProfile({ id, relationIds }: ThreadProfileSource, durationMs: number): void {
  refusals.set(id, { relationIds, until: Date.now() + durationMs })
}

/** Their ids as JSON, for a statement. */
export function getRefusedProfiles(): string {
  for (const [threadId, { relationIds, until }] of refusals) {
    const hasGained = readRelationIds(threadId).some((id) => !relationIds.includes(id))
    if (hasGained || until <= Date.now()) refusals.delete(threadId)
  }
  return JSON.stringify([...refusals.keys()])
}
