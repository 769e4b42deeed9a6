/**
 * Joins the two texts of a day that was written both on this device and on another one. The joined text has every word
 * of both, and is pushed like any other change. The day's images and analysis are adapted to it once the pull is
 * complete.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EntryRow } from '#db/records/journal.ts'
import type { UnsyncedDayRow } from '#db/records/local-state.ts'
import { type EntryBlock, parseEntryBlocks } from '#shared/entry-document.ts'
import { collectAttachmentIds, parseEntryContent } from '#shared/entry-images.ts'
import { mergeTexts } from '#shared/merge-texts.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { getEntryById } from '../db-ops/entries.ts'
import { type AnalysisEntry, forgetAnalyses } from '../db-ops/entry-analysis.ts'
import { countWords, isContentEmpty } from '../db-ops/entry-content.ts'
import { reconcileEntryAttachmentsInTransaction } from '../db-ops/entry-images.ts'
import { clearReservations } from '../db-ops/other-device-reservations.ts'
import { nextWriteTime, notifyLocalWrite, updateRow } from '../db-ops/records.ts'
import { recordTimestampChange } from '../db-ops/row-versions.ts'

/** Returns the blocks of a day's text: none if the day is deleted, null if the text can't be read. */
function readDayText({ content, deleted_at }: Pick<EntryRow, 'content' | 'deleted_at'>): EntryBlock[] | null {
  return deleted_at === null ? parseEntryBlocks(content) : []
}

const isSameText = (a: EntryBlock[], b: EntryBlock[]) => JSON.stringify(a) === JSON.stringify(b)

/**
 * Joins a day that has unsynced changes with its pulled version, and stores the result. Returns false without storing
 * anything if the result is exactly the pulled version, or if the local text can't be read: the caller then stores the
 * pulled version.
 */
export function joinDay(local: EntryRow, pulled: EntryRow): boolean {
  const [localText, pulledText] = [readDayText(local), readDayText(pulled)]
  if (!localText) return false
  const isLocalLater = !pulledText || Date.parse(local.updated_at) > Date.parse(pulled.updated_at)
  const newerText = isLocalLater ? localText : pulledText
  const joinedText =
    !pulledText || isSameText(localText, pulledText)
      ? localText
      : mergeTexts(getCommonText(local.id, pulledText), newerText, isLocalLater ? pulledText : localText)

  // All other columns come from the later version. But the day only stays finished with the text that was finished.
  const laterVersion = isLocalLater ? local : pulled
  const content = isContentEmpty(JSON.stringify(joinedText)) ? null : JSON.stringify(joinedText)
  const deleted_at = content === null ? (laterVersion.deleted_at ?? local.deleted_at ?? pulled.deleted_at) : null
  const is_finished = laterVersion.is_finished && isSameText(joinedText, newerText)
  const isSameAsJoined = (day: EntryRow, text: EntryBlock[]) =>
    isSameText(joinedText, text) &&
    is_finished === day.is_finished &&
    (deleted_at === null) === (day.deleted_at === null)

  // If only the time of the local version changes, `recordTimestampChange` keeps open pages from taking that for another version.
  if (pulledText && isSameAsJoined(pulled, pulledText)) {
    if (isSameAsJoined(local, localText)) recordTimestampChange(local.id, local.updated_at, pulled.updated_at)
    return false
  }
  const now = nextWriteTime(pulled.updated_at)
  // The type has every other column of a day, so that the compiler complains here when a new one is added.
  const joinedColumns: Omit<EntryRow, 'id' | 'entry_date' | 'updated_at' | 'sync_status'> = {
    content,
    word_count: countWords(content),
    is_finished,
    deleted_at,
  }
  updateRow('entries', local.id, joinedColumns, now)
  if (isSameAsJoined(local, localText)) recordTimestampChange(local.id, local.updated_at, now)
  getDatabase()
    .prepare('insert or replace into unsynced_days (entry_id, common_text) values (?, ?)')
    .run(local.id, pulledText && JSON.stringify(pulledText))
  getDatabase().prepare('insert or ignore into joined_days values (?)').run(local.id)
  return true
}

/**
 * Returns the last text that this device and the backend had in common. If the pulled text is the one that this device
 * pushed last, that push has arrived although its confirmation was lost, and the pulled text is the common one.
 */
function getCommonText(entryId: string, pulledText: EntryBlock[]): EntryBlock[] | null {
  const day = getDatabase()
    .prepare<[string], UnsyncedDayRow>('select * from unsynced_days where entry_id = ?')
    .get(entryId)
  const pushed = day?.pushed_text ? parseEntryBlocks(day.pushed_text) : null
  if (pushed && isSameText(pushed, pulledText)) return pulledText
  return day ? parseEntryBlocks(day.common_text) : null
}

/**
 * Gives joined days the images that their texts show, and deletes analyses that belong to another text. Call this only
 * after a complete pull.
 */
export async function finishJoinedDays(): Promise<void> {
  const staleMonths: SynthesisPeriod[] = []
  const joinedDays = getDatabase()
    .prepare<[], AnalysisEntry>(`
      select entry_id as entryId, entry_date as entryDate from joined_days join entries on entries.id = entry_id`)
    .all()
  for (const { entryId, entryDate } of joinedDays) {
    getDatabase().transaction(() => {
      const day = getEntryById(entryId)
      const now = nextWriteTime()
      if (day)
        reconcileEntryAttachmentsInTransaction(entryId, collectAttachmentIds(parseEntryContent(day.content)), now)
      const isOutdated = day ? !day.is_finished || hasPulledAnalysis(entryId) : hasAnalysisOrMoments(entryId)
      if (isOutdated) {
        clearReservations([entryId])
        staleMonths.push(...forgetAnalyses([{ entryId, entryDate }], now).staleMonths)
      }
      getDatabase().prepare('delete from joined_days where entry_id = ?').run(entryId)
    })()
    await nextTurn()
  }
  if (joinedDays.length > 0) notifyLocalWrite('joining of days', staleMonths)
}

/**
 * Whether the analysis of a finished day came from another device. An analysis that this device started isn't synced
 * yet, and belongs to the current text.
 */
function hasPulledAnalysis(entryId: string): boolean {
  const pulled = getDatabase().prepare(`
    select 1 from entry_analysis where entry_id = ? and sync_status = 'synced' and deleted_at is null`)
  return pulled.get(entryId) !== undefined
}

/**
 * Returns whether a deleted day still has an analysis or moments. The device that deleted the day also deleted those that
 * it knew, but another device may have found more before it heard of the deletion.
 */
function hasAnalysisOrMoments(entryId: string): boolean {
  const found = getDatabase().prepare(`
    select 1 from entry_analysis where entry_id = @entryId and deleted_at is null
    union all select 1 from moments where entry_id = @entryId and deleted_at is null`)
  return found.get({ entryId }) !== undefined
}
