import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import type { DayKey } from './day-key.ts'

export const THREAD_ACTIVITY_WEEKS = 52

export type Thread = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary' | 'updated_at' | 'deleted_at' | 'sync_status'>

export type ThreadDetail = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary' | 'updated_at'> & {
  /** The same text as `summary`. */
  description: string | null
  firstMomentDate: DayKey | null
  lastMomentDate: DayKey | null
  /** At most five. */
  keyMoments: Pick<MomentRow, 'id' | 'name' | 'summary' | 'date'>[]
}

export type ThreadBrowseRow = Pick<ThreadRow, 'id' | 'name' | 'type'> & {
  /** Moments linked to the thread, each counted once. */
  relation_count: number
  latest_mention_at: DayKey | null
  activity: {
    fromDate: DayKey
    toDate: DayKey
    /** Distinct moments in each of `THREAD_ACTIVITY_WEEKS`, oldest first; the last week ends with `toDate`. */
    weeklyCounts: number[]
  }
}

export type GraphThread = Pick<ThreadRow, 'id' | 'name' | 'type' | 'summary'>

/** What is left out stays as it is. */
export interface ThreadChange {
  name?: string | null
  type?: string | null
  summary?: string | null
}
