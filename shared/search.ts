import type { DayKey } from './day-key.ts'

export interface SearchOptions {
  /** If empty, the search lists everything by date. */
  term: string
  type?: 'entries' | 'moments' | 'threads' | 'reflections' | 'all'
  fromDate?: DayKey
  toDate?: DayKey
  sort?: 'relevance' | 'newest' | 'oldest'
  /** The `nextCursor` of the previous page. */
  cursor?: string | null
  limit?: number
}

export interface SearchResult {
  id: string
  kind: 'entry' | 'moment' | 'thread' | 'reflection'
  /** The name of a moment, thread or reflection, or the day of an entry. */
  name: string
  date: string
  /**
   * "draft" for an unfinished entry, and the thread's type for a thread. Empty for other results, except for some old
   * moments.
   */
  type: string
  updated_at: string
  excerpt: string | null
  /** Only for a reflection: who wrote the message that `excerpt` is from, and when. */
  matched_role: 'user' | 'assistant' | null
  matched_at: string | null
  extra?: { entry_date: DayKey } | { context_message_id: string | null }
}

export interface SearchPage {
  results: SearchResult[]
  nextCursor: string | null
}
