import type { DayKey } from './day-key.ts'

export interface SearchOptions {
  /** Empty to browse by date. */
  term: string
  type?: 'entries' | 'moments' | 'threads' | 'reflections' | 'all'
  fromDate?: DayKey
  toDate?: DayKey
  sort?: 'relevance' | 'newest' | 'oldest'
  /** The `nextCursor` of an earlier page. */
  cursor?: string | null
  limit?: number
}

export interface SearchResult {
  id: string
  kind: 'entry' | 'moment' | 'thread' | 'reflection'
  /** An entry is named by its day. */
  name: string
  date: string
  /** "draft" for an unfinished entry, the type of a thread, otherwise mostly empty. */
  type: string
  updated_at: string
  excerpt: string | null
  /** Who wrote the message behind a found reflection, and when. */
  matched_role: 'user' | 'assistant' | null
  matched_at: string | null
  extra?: { entry_date: DayKey } | { context_message_id: string | null }
}

export interface SearchPage {
  results: SearchResult[]
  nextCursor: string | null
}
