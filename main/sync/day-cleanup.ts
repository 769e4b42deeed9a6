/**
 * Cleans up days after a complete pull. The rows of a day's images are changed to match the images in its text.
 * Analyses of an earlier version of the text are deleted.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EntryRow } from '#db/records/journal.ts'
import { collectAttachmentIds, parseEntryContent } from '#shared/entry-images.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { getEntryById } from '../db-ops/entries.ts'
import { type AnalysisEntry, deleteAnalysisResults } from '../db-ops/entry-analysis.ts'
import { reconcileEntryAttachmentsInTransaction } from '../db-ops/entry-images.ts'
import { clearReservations } from '../db-ops/other-device-reservations.ts'
import { nextWriteTime, notifyLocalWrite } from '../db-ops/records.ts'

/** Name of the table that lists the days to clean up. */
const DAYS_TO_CLEAN_UP = 'joined_days'

export function scheduleDayCleanup(entryId: string): void {
  getDatabase().prepare(`insert or ignore into ${DAYS_TO_CLEAN_UP} values (?)`).run(entryId)
}

export function scheduleDayCleanupIfUnsynced(entryId: string): void {
  getDatabase()
    .prepare(`insert or ignore into ${DAYS_TO_CLEAN_UP} select entry_id from unsynced_days where entry_id = ?`)
    .run(entryId)
}

/** Call this only after a complete pull. Before that, images and moments of a day can be missing. */
export async function runScheduledDayCleanups(): Promise<void> {
  const days = getDatabase()
    .prepare<[], AnalysisEntry>(`
      select entry_id as entryId, entry_date as entryDate
      from ${DAYS_TO_CLEAN_UP} join entries on entries.id = entry_id`)
    .all()
  const staleMonths: SynthesisPeriod[] = []
  for (const day of days) {
    getDatabase().transaction(() => {
      staleMonths.push(...reconcileImagesAndAnalysis(day))
      getDatabase().prepare(`delete from ${DAYS_TO_CLEAN_UP} where entry_id = ?`).run(day.entryId)
    })()
    await nextTurn()
  }
  if (days.length > 0) notifyLocalWrite('clean-up of pulled days', staleMonths)
}

/** Returns the months whose chapter (the story of the month) is out of date now. */
function reconcileImagesAndAnalysis(day: AnalysisEntry): SynthesisPeriod[] {
  const { entryId } = day
  const entry = getEntryById(entryId)
  const now = nextWriteTime()
  if (entry) {
    const shownImageIds = collectAttachmentIds(parseEntryContent(entry.content))
    reconcileEntryAttachmentsInTransaction(entryId, shownImageIds, now)
  }
  const mustDeleteAnalysis = entry ? isAnalysisOutdated(entry) : hasAnalysisOrMoments(entryId)
  if (!mustDeleteAnalysis) return []
  clearReservations([entryId])
  return deleteAnalysisResults([day], now).staleMonths
}

/** Returns whether the analysis of a merged day has to be deleted, because it belongs to an earlier text. */
function isAnalysisOutdated({ id, is_finished }: EntryRow): boolean {
  // An analysis of the merged text can only have been started on this device, so its row isn't synced yet. A synced
  // analysis therefore belongs to an earlier text.
  const hasAnalysisOfEarlierText = hasSyncedAnalysis(id)
  return !is_finished || hasAnalysisOfEarlierText
}

function hasSyncedAnalysis(entryId: string): boolean {
  const analysis = getDatabase().prepare(`
    select 1 from entry_analysis where entry_id = ? and sync_status = 'synced' and deleted_at is null`)
  return analysis.get(entryId) !== undefined
}

/**
 * Returns whether a deleted day still has an analysis or moments. Another device may have analysed the day before it
 * pulled the deletion.
 */
function hasAnalysisOrMoments(entryId: string): boolean {
  const results = getDatabase().prepare(`
    select 1 from entry_analysis where entry_id = @entryId and deleted_at is null
    union all select 1 from moments where entry_id = @entryId and deleted_at is null`)
  return results.get({ entryId }) !== undefined
}
