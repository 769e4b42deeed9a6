/**
 * Merges the two versions of a day that was changed both on this device and on another one. The merged text contains
 * all text that either device has added, and is pushed like any other change.
 */

import type { EntryRow } from '#db/records/journal.ts'
import type { UnsyncedDayRow } from '#db/records/local-state.ts'
import { type EntryBlock, parseEntryBlocks } from '#shared/entry-document.ts'
import { mergeTexts } from '#shared/merge-texts.ts'
import { getDatabase } from '../db/connection.ts'
import { countWords, isContentEmpty } from '../db-ops/entry-content.ts'
import { nextWriteTime, updateRow } from '../db-ops/records.ts'
import { recordTimestampChange } from '../db-ops/row-versions.ts'
import { scheduleDayCleanup } from './day-cleanup.ts'

/** One version of a day. `blocks` is its text, and is empty if the day is deleted. */
interface DayVersion extends Pick<EntryRow, 'is_finished' | 'updated_at' | 'deleted_at'> {
  blocks: EntryBlock[]
}

function readDayVersion({ content, is_finished, updated_at, deleted_at }: EntryRow): DayVersion | null {
  const blocks = deleted_at === null ? parseEntryBlocks(content) : []
  if (!blocks) return null
  return { blocks, is_finished, updated_at, deleted_at }
}

const areBlocksEqual = (a: EntryBlock[], b: EntryBlock[]) => JSON.stringify(a) === JSON.stringify(b)

/** Compares everything except the times. */
const isSameVersion = (a: DayVersion, b: DayVersion) =>
  areBlocksEqual(a.blocks, b.blocks) &&
  a.is_finished === b.is_finished &&
  (a.deleted_at === null) === (b.deleted_at === null)

/**
 * Merges a day that has unsynced changes with its pulled version, and stores the result. Returns false if the caller
 * has to store the pulled version instead: because the merged version is identical to it, or because the local text
 * can't be read.
 */
export function mergeDay(localRow: EntryRow, pulledRow: EntryRow): boolean {
  const { id } = localRow
  const local = readDayVersion(localRow)
  const pulled = readDayVersion(pulledRow)
  if (!local) return false

  const merged = pulled ? mergeVersions(id, local, pulled) : local
  const isNewVersion = !pulled || !isSameVersion(merged, pulled)
  const newUpdatedAt = isNewVersion ? nextWriteTime(pulledRow.updated_at) : pulledRow.updated_at
  if (isNewVersion) {
    storeMergedVersion(id, merged, newUpdatedAt)
    storeMergeBase(id, pulled?.blocks ?? null)
    scheduleDayCleanup(id)
  }
  const hasOnlyTimeChanged = isSameVersion(merged, local)
  if (hasOnlyTimeChanged) recordTimestampChange(id, local.updated_at, newUpdatedAt)
  return isNewVersion
}

function mergeVersions(entryId: string, local: DayVersion, pulled: DayVersion): DayVersion {
  const isLocalLater = Date.parse(local.updated_at) > Date.parse(pulled.updated_at)
  const [later, earlier] = isLocalLater ? [local, pulled] : [pulled, local]
  const blocks = areBlocksEqual(local.blocks, pulled.blocks)
    ? local.blocks
    : mergeTexts(findMergeBase(entryId, pulled.blocks), later.blocks, earlier.blocks)
  // If the merge has changed the text, the user has to finish the day again.
  const isStillFinished = later.is_finished && areBlocksEqual(blocks, later.blocks)
  // If one device has deleted the day, but the merged text isn't empty, the day is restored.
  const isDayEmpty = isContentEmpty(JSON.stringify(blocks))
  const deletedAt = isDayEmpty ? (later.deleted_at ?? earlier.deleted_at) : null
  return { blocks, is_finished: isStillFinished, updated_at: later.updated_at, deleted_at: deletedAt }
}

function storeMergedVersion(id: string, { blocks, is_finished, deleted_at }: DayVersion, now: string) {
  const text = JSON.stringify(blocks)
  const content = isContentEmpty(text) ? null : text
  // If a column is added to the table, this type makes the compiler ask for it.
  const columns: Omit<EntryRow, 'id' | 'entry_date' | 'updated_at' | 'sync_status'> = {
    content,
    word_count: countWords(content),
    is_finished,
    deleted_at,
  }
  updateRow('entries', id, columns, now)
}

/**
 * Stores the pulled text as the merge base: the last text that this device and the backend had in common. The next
 * merge needs it.
 */
function storeMergeBase(entryId: string, blocks: EntryBlock[] | null) {
  getDatabase()
    .prepare('insert or replace into unsynced_days (entry_id, common_text) values (?, ?)')
    .run(entryId, blocks && JSON.stringify(blocks))
}

/** Returns the last text that this device and the backend had in common, or null if there is none. */
function findMergeBase(entryId: string, pulledBlocks: EntryBlock[]): EntryBlock[] | null {
  const unsyncedDay = getDatabase()
    .prepare<[string], UnsyncedDayRow>('select * from unsynced_days where entry_id = ?')
    .get(entryId)
  if (!unsyncedDay) return null
  // The backend may have stored this device's last push although the confirmation was lost. In that case, the pulled
  // text is the same as the pushed one, so it is the last text that this device and the backend had in common.
  const pushedBlocks = unsyncedDay.pushed_text ? parseEntryBlocks(unsyncedDay.pushed_text) : null
  const hasPushArrived = pushedBlocks !== null && areBlocksEqual(pushedBlocks, pulledBlocks)
  return hasPushArrived ? pulledBlocks : parseEntryBlocks(unsyncedDay.common_text)
}
