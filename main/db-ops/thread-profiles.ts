/**
 * A thread's `summary` is its profile: what tells it from all others when a model meets it. It is due while there is none,
 * and whenever the thread has gained moments since it was written.
 */
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import { validateThreadProfile } from '#services/ai/thread-profile.ts'
import { isSameMomentText } from '#shared/moment-thread-links.ts'
import { db } from '../db/connection.ts'
import { LEFT_TO_OTHERS } from './left-to-others.ts'
import { notifyLocalWrite, updateRow, writeTime } from './records.ts'

/** A moment that a profile is written from. Without `content` only its outline was shown. */
export interface ThreadEvidence extends Pick<MomentRow, 'id' | 'name' | 'summary' | 'date'> {
  content?: string | null
}

/** A thread as a model is shown it, to be compared when its answer comes. */
export interface ThreadProfileSource extends Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'> {
  relationIds: string[]
  evidence: ThreadEvidence[]
}

const SOURCES = `
  threads
  join relations on thread_id = threads.id and relations.deleted_at is null
  join moments on moments.id = moment_id and moments.deleted_at is null
  join entries on entries.id = moments.entry_id and entries.deleted_at is null and is_finished`

export const HAS_NO_PROFILE = `trim(coalesce(threads.summary, '')) = ''`
const IS_PENDING = `(${HAS_NO_PROFILE} or relations.id in (select relation_id from unprofiled_relations))`

/** The moments that each thread's profile does not know yet. */
export function getPendingThreadSummaries(): Map<string, Set<string>> {
  const rows = db()
    .prepare<{ refused: string }, { thread_id: string; moment_id: string }>(`
      select thread_id, moment_id from ${SOURCES}
      where threads.deleted_at is null and ${IS_PENDING} and thread_id not in (select value from json_each(@refused))
        and thread_id not in ${LEFT_TO_OTHERS} and moments.entry_id not in ${LEFT_TO_OTHERS}`)
    .all({ refused: getRefusedProfiles() })
  const pending = new Map<string, Set<string>>()
  for (const { thread_id, moment_id } of rows) {
    pending.set(thread_id, (pending.get(thread_id) ?? new Set()).add(moment_id))
  }
  return pending
}

/** Null for a thread that is gone. `newlyLinkedIds` are moments that it has just gained. */
export function readThreadProfileSource(threadId: string, newlyLinkedIds: string[] = []): ThreadProfileSource | null {
  const thread = db()
    .prepare<[string], Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'>>(`
      select id, name, type, summary from threads where id = ? and deleted_at is null`)
    .get(threadId)
  if (!thread) return null
  const evidence = db()
    .prepare<{ threadId: string; newlyLinked: string }, ThreadEvidence>(`
      select distinct moments.id, moments.name, moments.summary, moments.date, moments.content from ${SOURCES}
      where threads.id = @threadId and (${IS_PENDING} or moment_id in (select value from json_each(@newlyLinked)))
      order by moments.date, moments.id`)
    .all({ threadId, newlyLinked: JSON.stringify(newlyLinkedIds) })
  return { ...thread, relationIds: readRelationIds(threadId), evidence }
}

function readRelationIds(threadId: string): string[] {
  return db()
    .prepare<[string], string>('select id from relations where thread_id = ? and deleted_at is null order by id')
    .pluck()
    .all(threadId)
}

/** Writes the profiles whose threads still are what the model was shown. Answers those that were not. */
export function saveMatchedThreadSummaries(profiles: { source: ThreadProfileSource; summary: string }[]): {
  outdated: string[]
} {
  const checked = profiles.map(({ source, summary }) => ({ source, summary: validateThreadProfile(summary) }))
  const now = writeTime()
  const outdated = db()
    .transaction(() => {
      const current = checked.filter(({ source }) => isCurrent(source))
      for (const { source, summary } of current) updateRow('threads', source.id, { summary }, now)
      return checked.filter((profile) => !current.includes(profile)).map(({ source }) => source.id)
    })
    .immediate()
  if (outdated.length < profiles.length) notifyLocalWrite('thread profiles')
  return { outdated }
}

/** Never by times: a push gives every row a new one. */
function isCurrent({ id, name, type, summary, relationIds, evidence }: ThreadProfileSource): boolean {
  const thread = db()
    .prepare<[string], Pick<ThreadRow, 'name' | 'type' | 'summary'>>(`
      select name, type, summary from threads where id = ? and deleted_at is null`)
    .get(id)
  if (thread?.name !== name || thread.type !== type || (thread.summary || null) !== (summary || null)) return false
  if (readRelationIds(id).join() !== relationIds.join()) return false
  const readMoment = db().prepare<[string], Required<ThreadEvidence>>(`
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
const refusals = new Map<string, string[]>()

/** It is not asked for again, and nothing waits for it, until the thread gains a moment. */
export function refuseThreadProfile({ id, relationIds }: ThreadProfileSource): void {
  refusals.set(id, relationIds)
}

/** Their ids as JSON, for a statement. */
export function getRefusedProfiles(): string {
  for (const [threadId, relationIds] of refusals) {
    if (readRelationIds(threadId).some((id) => !relationIds.includes(id))) refusals.delete(threadId)
  }
  return JSON.stringify([...refusals.keys()])
}
