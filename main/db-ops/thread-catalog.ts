/** Lists all threads in the form in which they are sent to the AI. */

import type { ThreadRow } from '#db/records/memory.ts'
import { getDatabase } from '../db/connection.ts'
import { HAS_NO_PROFILE } from './thread-profiles.ts'

export interface CatalogThread extends Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'> {
  /** The latest moments of the thread. Only included if the thread's profile (`summary`) hasn't been written yet. */
  evidence?: { name: string | null; summary: string | null }[]
}

const MAX_EVIDENCE = 20

/** Returns all threads, the last changed one first. A thread without a profile contains its latest moments instead. */
export function getAnalysisThreadContext(): CatalogThread[] {
  const threads = getDatabase()
    .prepare<[], CatalogThread & { hasNoProfile: 0 | 1 }>(`
      select id, name, type, summary, ${HAS_NO_PROFILE} as hasNoProfile from threads
      where deleted_at is null order by updated_at desc`)
    .all()
  return threads.map(({ hasNoProfile, ...thread }) => {
    if (!hasNoProfile) return thread
    return { ...thread, evidence: readLatestMoments(thread.id) }
  })
}

function readLatestMoments(threadId: string): NonNullable<CatalogThread['evidence']> {
  return getDatabase()
    .prepare<[string], NonNullable<CatalogThread['evidence']>[number]>(`
      select name, summary from moments where deleted_at is null
        and id in (select moment_id from relations where thread_id = ? and deleted_at is null)
      order by date desc, id desc limit ${MAX_EVIDENCE}`)
    .all(threadId)
    .reverse()
}

/**
 * Returns the ids, names and types of all threads as one text. Compare it with an earlier result to find out whether
 * threads have been added, deleted or renamed.
 */
export function serializeThreadIdentities(): string {
  return getDatabase()
    .prepare<[], string>(`
      select json_group_array(json_array(id, name, type)) from (
        select id, name, type from threads where deleted_at is null order by id)`)
    .pluck()
    .get() as string
}
