import type { EntryRow } from '#db/records/journal.ts'
import type { DayKey } from './day-key.ts'

/** One day of the journal. */
export type Entry = EntryRow

export type EntryMetadata = Pick<EntryRow, 'id' | 'entry_date' | 'word_count' | 'is_finished'>

/** An image as the text of its entry names it. */
export interface EntryAttachmentReference {
  id: string
  /** Empty when the image has no name. */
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
  /** Of the entry that this text grew from, or null where there was none. */
  updated_at: string | null
}

/** Refuses a draft that grew from another text than the stored one, which somebody else has written meanwhile. */
export const ENTRY_CHANGED = 'This entry has been changed since it was opened'

export interface EntryDeletion {
  success: true
  analysisDeleted: number
  relationsDeleted: number
  momentsDeleted: number
  entryReflectionsDeleted: number
  threadsDeleted: number
}

export interface EntriesFinished {
  success: boolean
  count: number
  /** Absent when nothing was asked for. */
  finishedEntryIds?: string[]
  /** Entries that could not be finished, since they had changed in the meantime. */
  conflictIds?: string[]
}
