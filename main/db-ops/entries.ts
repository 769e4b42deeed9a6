/**
 * The entries of the journal. Each day has one row, which is never replaced: when the user writes a deleted day again,
 * its old row is restored.
 */

import { randomUUID } from 'node:crypto'
import type { EntryRow } from '#db/records/journal.ts'
import { fromStoredRow, type Stored } from '#db/records/stored.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import {
  ENTRY_CHANGED,
  type EntryDeletionResult,
  type EntryDraft,
  type EntryImagePreview,
  type EntryMetadata,
  type FinishEntriesResult,
  type StaleDraft,
} from '#shared/entries.ts'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import {
  type AnalysisEntry,
  type DeletedAnalysisResults,
  deleteAnalysisResults,
  getEntryDateById,
} from './entry-analysis.ts'
import { countWords, isContentEmpty } from './entry-content.ts'
import {
  reconcileEntryAttachmentsInTransaction,
  softDeleteAttachmentsByEntryId,
  validateEntryAttachmentReferences,
} from './entry-images.ts'
import { softDeleteEntryReflectionsByEntryId } from './entry-reflections.ts'
import { clearReservations } from './other-device-reservations.ts'
import { deletePinsByEntryId } from './pinned.ts'
import { insertRow, isUnchangedSince, nextWriteTime, notifyLocalWrite, updateRow } from './records.ts'
import { deleteUnsentQuestions } from './unsent-messages.ts'

const log = createLogger('DB:Entries')

export function getEntryByDate(day: DayKey): EntryRow | null {
  return findEntry('entry_date = ? and deleted_at is null', day)
}

export function getEntryById(id: string): EntryRow | null {
  return findEntry('id = ? and deleted_at is null', id)
}

function findEntry(condition: string, value: string): EntryRow | null {
  const stored = getDatabase()
    .prepare<[string], Stored<EntryRow>>(`select * from entries where ${condition}`)
    .get(value)
  return stored ? fromStoredRow(stored) : null
}

export function getEntriesMetadataInRange(from: DayKey, to: DayKey): EntryMetadata[] {
  return getDatabase()
    .prepare<[string, string], Stored<EntryMetadata>>(`
      select id, entry_date, word_count, is_finished from entries
      where entry_date between ? and ? and deleted_at is null order by entry_date desc`)
    .all(from, to)
    .map(fromStoredRow)
}

/** Returns the images that the text of each day shows, except deleted ones. */
export function getEntriesImagePreviewsInRange(from: DayKey, to: DayKey): EntryImagePreview[] {
  const entries = getDatabase()
    .prepare<[string, string], { id: string; entry_date: DayKey; content: string | null; images: string }>(`
      select entries.id, entry_date, content, json_group_array(entry_attachments.id) as images from entries
      join entry_attachments on entry_id = entries.id and entry_attachments.deleted_at is null
      where entry_date between ? and ? and entries.deleted_at is null and attachment_type = 'image'
      group by entry_date order by entry_date desc`)
    .all(from, to)
  return entries.flatMap(({ id: entry_id, entry_date, content, images }) => {
    const liveImageIds = new Set<string>(JSON.parse(images))
    const shownImages = getEntryAttachmentReferences(content).filter(({ id }) => liveImageIds.has(id))
    return shownImages.length > 0 ? [{ entry_id, entry_date, images: shownImages }] : []
  })
}

export function getOldestEntryDate(): DayKey | null {
  return getDatabase()
    .prepare<[], DayKey | null>('select min(entry_date) from entries where deleted_at is null')
    .pluck()
    .get() as DayKey | null
}

export function pickRandomEntryDate(except?: DayKey | null): DayKey | null {
  const day = getDatabase()
    .prepare<[string | null], DayKey>(`
      select entry_date from entries where deleted_at is null and entry_date is not ? order by random() limit 1`)
    .pluck()
    .get(except ?? null)
  return day ?? null
}

/**
 * Returns all days with text, the oldest first. Each day is read only when the caller asks for it, because reading ten
 * years of text at once would delay a save.
 */
export function* getEntriesForMarkdownExport(): Generator<{ entry_date: DayKey; content: string }> {
  const ids = getDatabase()
    .prepare<[], string>('select id from entries where deleted_at is null order by entry_date')
    .pluck()
    .all()
  for (const id of ids) {
    const { entry_date, content } = getEntryById(id) ?? {}
    if (entry_date && content) yield { entry_date, content }
  }
}

export function getStaleDraftEntries(beforeDay: DayKey, updatedBefore: string): StaleDraft[] {
  return getDatabase()
    .prepare<[string, string], StaleDraft>(`
      select id, entry_date, updated_at, word_count from entries
      where entry_date < ? and updated_at < ? and not is_finished and content is not null and deleted_at is null
      order by entry_date desc`)
    .all(beforeDay, updatedBefore)
}

type Draft = Omit<EntryDraft, 'updated_at'> & Partial<EntryDraft>

/**
 * Saves the text of a day, and returns its entry. Without `content`, the text stays as it is.
 *
 * - An empty text doesn't create a new entry, and doesn't restore a deleted one.
 * - The text of a finished day can't be changed.
 * - `updated_at` is the version on which the text is based. Throws if the entry has been changed since then. Null means
 *   that the day had no entry.
 */
export function upsertEntry({ entry_date, content, updated_at }: Draft): EntryRow | null {
  const storedEntry = findEntry('entry_date = ?', entry_date)
  const liveEntry = storedEntry?.deleted_at === null ? storedEntry : null
  if (updated_at !== undefined && !isCurrentVersion(liveEntry, updated_at)) throw new Error(ENTRY_CHANGED)
  if (liveEntry?.is_finished) {
    if (content === undefined || content === liveEntry.content) return liveEntry
    throw new Error('Reopen this entry before editing it')
  }

  const previousText = liveEntry?.content ?? null
  const text = content === undefined ? previousText : emptyToNull(content)
  if (!liveEntry && text === null) return null

  const id = storedEntry?.id ?? randomUUID()
  const imageIds = validateEntryAttachmentReferences(id, text, previousText)
  writeDraft({ id, entry_date, text, imageIds, isNewDay: !storedEntry })
  notifyLocalWrite('entry upsert')
  return getEntryById(id)
}

interface WrittenDraft {
  id: string
  entry_date: DayKey
  text: string | null
  imageIds: Set<string>
  /** Whether the day has no row yet, not even a deleted one. */
  isNewDay: boolean
}

function writeDraft({ id, entry_date, text, imageIds, isNewDay }: WrittenDraft): void {
  const now = nextWriteTime()
  const columns = { content: text, word_count: countWords(text), is_finished: false, deleted_at: null }
  getDatabase().transaction(() => {
    if (isNewDay) insertRow('entries', { id, entry_date, ...columns }, now)
    else updateRow('entries', id, columns, now)
    reconcileEntryAttachmentsInTransaction(id, imageIds, now)
  })()
  if (isNewDay) log.debug('Entry created', { entryId: id, date: entry_date })
}

/**
 * Returns whether the entry is still the version that was saved at `updatedAt`. Null stands for a day without an entry.
 */
function isCurrentVersion(entry: EntryRow | null, updatedAt: string | null): boolean {
  if (!entry) return updatedAt === null
  return updatedAt !== null && isUnchangedSince('entries', entry.id, updatedAt)
}

const emptyToNull = (content: string | null) => (isContentEmpty(content) ? null : content)

/** Deletes a day with its pins, images and reflections, and with everything that the analysis has made from it. */
export function softDeleteEntry(id: string): EntryDeletionResult {
  const now = nextWriteTime()
  const { staleMonths, ...deleted } = getDatabase().transaction(() => {
    const entryDate = getEntryDateOrThrow(id)
    deletePinsByEntryId(id, now)
    updateRow('entries', id, { is_finished: false, deleted_at: now }, now)
    // Delete the analysis while the images still exist. This marks the images as not analysed, so that they are
    // analysed again if the day is restored.
    const deletedResults = deleteAnalysisResults([{ entryId: id, entryDate }], now)
    const entryReflectionsDeleted = softDeleteEntryReflectionsByEntryId(id, now)
    deleteUnsentQuestions(entryDate)
    softDeleteAttachmentsByEntryId(id, now)
    return { ...deletedResults, entryReflectionsDeleted }
  })()
  log.debug('Entry soft-deleted', { entryId: id, ...deleted })
  notifyLocalWrite('entry mutation', staleMonths)
  return { success: true, ...deleted }
}

/**
 * Reopens a finished day for writing. Deletes what the analysis has made from it, but keeps its text, images, pin and
 * reflections.
 */
export function resetEntryAnalysis(id: string): Omit<DeletedAnalysisResults, 'staleMonths'> {
  const now = nextWriteTime()
  const { staleMonths, ...deleted } = getDatabase().transaction(() => {
    const entryDate = getEntryDateOrThrow(id)
    const deletedResults = deleteAnalysisResults([{ entryId: id, entryDate }], now)
    updateRow('entries', id, { is_finished: false }, now)
    return deletedResults
  })()
  log.info('Entry analysis reset', { entryId: id, ...deleted })
  notifyLocalWrite('entry mutation', staleMonths)
  return deleted
}

function getEntryDateOrThrow(id: string): DayKey {
  const day = getEntryDateById(id)
  if (!day) throw new Error('Entry not found')
  return day
}

/**
 * Marks a day as finished. Throws if the day has been changed since the version `updatedAt`, because the user hasn't
 * seen that change.
 */
export function markEntryFinished(id: string, updatedAt?: string): { success: true } {
  const staleMonths = getDatabase().transaction(() => {
    getEntryDateOrThrow(id)
    if (updatedAt !== undefined && !isUnchangedSince('entries', id, updatedAt)) throw new Error(ENTRY_CHANGED)
    const now = nextWriteTime()
    clearReservations([id])
    const affectedMonths = deleteEarlierAnalyses([id], now)
    updateRow('entries', id, { is_finished: true }, now)
    return affectedMonths
  })()
  log.debug('Entry finished flag updated', { entryId: id })
  notifyLocalWrite('entry finish', staleMonths)
  return { success: true }
}

/** Marks several days as finished. Days that are already finished, deleted or unknown are returned as conflicts. */
export function markEntriesFinished(ids: string[]): Required<FinishEntriesResult> {
  if (ids.some((id) => typeof id !== 'string' || !id)) throw new Error('Entry ids must be non-empty strings')
  const requestedIds = [...new Set(ids)]
  const { finishedIds, staleMonths } = getDatabase().transaction(() => {
    const now = nextWriteTime()
    clearReservations(requestedIds)
    const staleMonths = deleteEarlierAnalyses(requestedIds, now)
    return { finishedIds: finishDrafts(requestedIds, now), staleMonths }
  })()
  const finishedEntryIds = requestedIds.filter((id) => finishedIds.has(id))
  const conflictIds = requestedIds.filter((id) => !finishedIds.has(id))
  log.debug('Entries finished flag updated (batch)', { count: finishedIds.size, conflicts: conflictIds.length })
  if (finishedIds.size > 0) notifyLocalWrite('batch entry finish', staleMonths)
  return { success: conflictIds.length === 0, count: finishedIds.size, finishedEntryIds, conflictIds }
}

function finishDrafts(ids: string[], now: string): Set<string> {
  const finishedIds = getDatabase()
    .prepare<[string, string], string>(`
      update entries set is_finished = 1, updated_at = ?, sync_status = 'dirty'
      where id in (select value from json_each(?)) and not is_finished and deleted_at is null
      returning id`)
    .pluck()
    .all(now, JSON.stringify(ids))
  return new Set(finishedIds)
}

/**
 * Deletes the analyses and moments of drafts. A draft only has them if sync has brought them from another device, where
 * the day was finished with another text. Returns the months whose chapters are then outdated.
 */
function deleteEarlierAnalyses(ids: string[], now: string): SynthesisPeriod[] {
  const analysedDrafts = getDatabase()
    .prepare<[string], AnalysisEntry>(`
      select id as entryId, entry_date as entryDate from entries
      where id in (select value from json_each(?)) and not is_finished and deleted_at is null and (
        exists (select 1 from entry_analysis where entry_id = entries.id and deleted_at is null)
        or exists (select 1 from moments where entry_id = entries.id and deleted_at is null))`)
    .all(JSON.stringify(ids))
  return analysedDrafts.length > 0 ? deleteAnalysisResults(analysedDrafts, now).staleMonths : []
}

export function finishOldestUnfinishedEntries(limit: number): {
  success: true
  count: number
  finishedEntryIds: string[]
} {
  const oldestDraftIds = getDatabase()
    .prepare<[number], string>(`
      select id from entries where not is_finished and deleted_at is null order by entry_date limit ?`)
    .pluck()
    .all(limit)
  const { count, finishedEntryIds } = markEntriesFinished(oldestDraftIds)
  return { success: true, count, finishedEntryIds }
}
