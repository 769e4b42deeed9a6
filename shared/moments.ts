import type { MomentRow } from '#db/records/memory.ts'
import type { DayKey, MonthKey } from './day-key.ts'

// In every record below `significance_score` is the effective one: the stored score, or that of the older category.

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

/** `summary` and `content` are left out on request. */
export type MomentListItem = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'date' | 'updated_at'> &
  Partial<Pick<MomentRow, 'summary' | 'content'>>

export interface MomentListOptions {
  limit?: number
  cursor?: string | null
  threadId?: string
  fromDate?: DayKey
  toDate?: DayKey
  /** True unless given. */
  includeDescription?: boolean
}

export interface MomentList {
  moments: MomentListItem[]
  nextCursor: string | null
}

export type ThreadMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'summary' | 'content' | 'date'> & {
  /** The time of the moment's last change. */
  created_at: string
}

export interface ThreadMomentPageOptions {
  limit?: number
  cursor?: string | null
  /** "recent" unless given. */
  order?: 'recent' | 'chronological'
  fromDate?: DayKey
  toDate?: DayKey
}

export interface ThreadMomentPage {
  moments: ThreadMoment[]
  nextCursor: string | null
  totalCount: number
}

/** `summary` is null when the timeline was asked for a range of days. */
export type ThreadTimelineMoment = Pick<
  MomentRow,
  'id' | 'name' | 'summary' | 'date' | 'updated_at' | 'significance' | 'significance_score'
>

export type CalendarMoment = Pick<MomentRow, 'id' | 'name' | 'date'>

/** Only what the map of a month shows: it may ask for thousands at once. */
export type GraphMoment = Pick<MomentRow, 'id' | 'name' | 'date'>

export interface MomentMonthCount {
  monthKey: MonthKey
  count: number
}

/** A moment brought back to the user, with one of its quotes when it has any. */
export type ResurfacedMoment = Pick<
  MomentRow,
  'id' | 'name' | 'summary' | 'content' | 'date' | 'updated_at' | 'entry_id'
> & { quote: string | null }

export interface MomentDeletion {
  relationsDeleted: number
  threadsDeleted: number
}
