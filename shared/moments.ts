import type { MomentRow } from '#db/records/memory.ts'
import type { DayKey, MonthKey } from './day-key.ts'

// In the types below, `significance_score` is the stored score. For older moments without a score, it is the score of
// their category.

export type Moment = Pick<
  MomentRow,
  | 'id'
  | 'entry_id'
  | 'name'
  | 'summary'
  | 'content'
  | 'significance_score'
  | 'emotion_tags'
  | 'date'
  | 'updated_at'
  | 'deleted_at'
  | 'sync_status'
>

export type EntryMoment = Moment & Pick<MomentRow, 'significance'>

/** `summary` and `content` are missing if the request excludes them. */
export type MomentListItem = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'date' | 'updated_at'> &
  Partial<Pick<MomentRow, 'summary' | 'content'>>

export interface MomentListOptions {
  limit?: number
  cursor?: string | null
  threadId?: string
  fromDate?: DayKey
  toDate?: DayKey
  /** Whether to include `summary` and `content`. The default is true. */
  includeDescription?: boolean
}

export interface MomentList {
  moments: MomentListItem[]
  nextCursor: string | null
}

export type ThreadMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'summary' | 'content' | 'date'> & {
  /** The time of the moment's last change, despite the name. */
  created_at: string
}

export interface ThreadMomentPageOptions {
  limit?: number
  cursor?: string | null
  /** The default is "recent". */
  order?: 'recent' | 'chronological'
  fromDate?: DayKey
  toDate?: DayKey
}

export interface ThreadMomentPage {
  moments: ThreadMoment[]
  nextCursor: string | null
  totalCount: number
}

/** A moment in the timeline of a thread. `summary` is null if the timeline was requested for a range of days. */
export type ThreadTimelineMoment = Pick<
  MomentRow,
  'id' | 'name' | 'summary' | 'date' | 'updated_at' | 'significance' | 'significance_score'
>

export type CalendarMoment = Pick<MomentRow, 'id' | 'name' | 'date'>

/** Contains only what the map of a month shows, because the map can request thousands of moments at once. */
export type GraphMoment = Pick<MomentRow, 'id' | 'name' | 'date'>

export interface MomentMonthCount {
  monthKey: MonthKey
  count: number
}

/** An earlier moment that the program shows to the user again, with one of its quotes if it has any. */
export type ResurfacedMoment = Pick<
  MomentRow,
  'id' | 'name' | 'summary' | 'content' | 'date' | 'updated_at' | 'entry_id'
> & { quote: string | null }

export interface MomentDeletionResult {
  relationsDeleted: number
  threadsDeleted: number
}
