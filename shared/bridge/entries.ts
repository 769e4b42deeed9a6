import type { EntryRow } from '#db/records/journal.ts'
import type { DayKey } from '../day-key.ts'
import type {
  EntryDeletionResult,
  EntryDraft,
  EntryImagePreview,
  EntryMetadata,
  FinishEntriesResult,
  StaleDraft,
} from '../entries.ts'

export interface EntryRequests {
  /** Development only. */
  'db:entries:loadDemo': () => {
    count: number
    overwrittenCount: number
    entryDates: DayKey[]
    entryIds: string[]
  }
  'db:entries:getByDate': (date: DayKey) => EntryRow | null
  'db:entries:getById': (id: string) => EntryRow | null
  'db:entries:getMetadataInRange': (from: DayKey, to: DayKey) => EntryMetadata[]
  'db:entries:getImagePreviewsInRange': (from: DayKey, to: DayKey) => EntryImagePreview[]
  'db:entries:getOldestDate': () => DayKey | null
  'db:entries:pickRandomDate': (except?: DayKey | null) => DayKey | null
  /** Returns null if the draft is empty and the day has no entry yet. No entry is created then. */
  'db:entries:upsert': (draft: EntryDraft) => EntryRow | null
  'db:entries:delete': (id: string) => EntryDeletionResult
  /**
   * Finishes an entry, or reopens it for writing if `finished` is false. With `updatedAt`, the entry is only finished
   * if it hasn't changed since that version.
   */
  'db:entries:markFinished': (id: string, finished: boolean, updatedAt?: string) => { success: true }
  'db:entries:getStaleDrafts': (before: DayKey, updatedBefore: string) => StaleDraft[]
  'db:entries:markManyFinished': (ids: string[]) => FinishEntriesResult
  /** Development only. */
  'db:entries:finishOldestUnfinished': (limit: number) => {
    success: true
    count: number
    finishedEntryIds: string[]
  }
}
