import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import type { DayKey } from './day-key.ts'

export const THREAD_ACTIVITY_WEEKS = 52

export type Thread = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary' | 'updated_at' | 'deleted_at' | 'sync_status'>

export type ThreadDetail = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary' | 'updated_at'> & {
  /** The same text as `summary`, under its older name. */
  description: string | null
  firstMomentDate: DayKey | null
  lastMomentDate: DayKey | null
  /** The most important moments, at most five. */
  keyMoments: Pick<MomentRow, 'id' | 'name' | 'summary' | 'date'>[]
}

export type ThreadBrowseRow = Pick<ThreadRow, 'id' | 'name' | 'type'> & {
  /** The number of moments that are linked to the thread. Each counts once, even with several links. */
  relation_count: number
  latest_mention_at: DayKey | null
  activity: {
    fromDate: DayKey
    toDate: DayKey
    /**
     * The number of moments per week for the last `THREAD_ACTIVITY_WEEKS` weeks, oldest week first. The last week ends
     * with `toDate`.
     */
    weeklyCounts: number[]
  }
}

export type GraphThread = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'>

/** The new values of a thread. Missing fields stay unchanged. */
export interface ThreadChange {
  name?: string | null
  type?: string | null
  summary?: string | null
}
