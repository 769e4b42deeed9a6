import type { EntryRow } from '#db/records/journal.ts'
import type { DayKey } from './day-key.ts'

/** A day of the journal with its text. */
export type Entry = EntryRow

export type EntryMetadata = Pick<EntryRow, 'id' | 'entry_date' | 'word_count' | 'is_finished'>

/** An image that the text of an entry shows. */
export interface EntryAttachmentReference {
  id: string
  /** Empty if the image has no name. */
  name: string
}

export interface EntryImagePreview {
  entry_id: string
  entry_date: DayKey
  images: EntryAttachmentReference[]
}

export type StaleDraft = Pick<EntryRow, 'id' | 'entry_date' | 'updated_at' | 'word_count'>

export interface EntryDraft {
  entry_date: DayKey
  /** The editor's blocks as JSON. */
  content?: string | null
  /** The `updated_at` of the version that the user has edited, or null if the day had no entry yet. */
  updated_at: string | null
}

/**
 * The error for a draft that is based on an outdated version of the entry, because another window or device has changed
 * it.
 */
export const ENTRY_CHANGED = 'This entry has been changed since it was opened'

export interface EntryDeletionResult {
  success: true
  analysisDeleted: number
  relationsDeleted: number
  momentsDeleted: number
  entryReflectionsDeleted: number
  threadsDeleted: number
}

export interface FinishEntriesResult {
  success: boolean
  count: number
  /** Missing if the request contained no entries. */
  finishedEntryIds?: string[]
  /** The ids of requested entries that were already finished or deleted, or don't exist. */
  conflictIds?: string[]
}
