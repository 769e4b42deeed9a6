/** All threads, as the models are shown them. */

import type { ThreadRow } from '#db/records/memory.ts'
import { getDatabase } from '../db/connection.ts'
import { HAS_NO_PROFILE } from './thread-profiles.ts'

export interface CatalogThread extends Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'> {
  /** What stands for a profile that is still to be written: the latest moments of the thread. */
  evidence?: { name: string | null; summary: string | null }[]
}

const MAX_EVIDENCE = 20

/** The thread that changed last comes first. */
export function getAnalysisThreadContext(): CatalogThread[] {
  const threads = getDatabase()
    .prepare<[], CatalogThread & { hasNoProfile: 0 | 1 }>(`
      select id, name, type, summary, ${HAS_NO_PROFILE} as hasNoProfile from threads
      where deleted_at is null order by updated_at desc`)
    .all()
  return threads.map(({ hasNoProfile, ...thread }) => {
    return hasNoProfile ? { ...thread, evidence: readLatestMoments(thread.id) } : thread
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

/** Stays the same as long as the same threads exist, with the same names. What is told of them plays no part. */
export function getThreadIdentities(): string {
  return getDatabase()
    .prepare<[], string>(`
      select json_group_array(json_array(id, name, type)) from (
        select id, name, type from threads where deleted_at is null order by id)`)
    .pluck()
    .get() as string
}
