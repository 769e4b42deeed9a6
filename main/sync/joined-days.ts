/**
 * A day that was written here and elsewhere. Its two texts become one, in which every written word stands, and that one is
 * pushed like any other change. What hangs on the text follows once the pull is complete.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EntryRow } from '#db/records/journal.ts'
import type { UnsyncedDayRow } from '#db/records/local-state.ts'
import { type EntryBlock, readBlocks } from '#shared/entry-document.ts'
import { collectAttachmentIds, parseEntryContent } from '#shared/entry-images.ts'
import { joinTexts } from '#shared/join-texts.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { db } from '../db/connection.ts'
import { getEntryById } from '../db-ops/entries.ts'
import { type AnalysisEntry, forgetAnalyses } from '../db-ops/entry-analysis.ts'
import { countWords, isContentEmpty } from '../db-ops/entry-content.ts'
import { reconcileEntryAttachmentsInTransaction } from '../db-ops/entry-images.ts'
import { takeBackFromOthers } from '../db-ops/left-to-others.ts'
import { notifyLocalWrite, updateRow, writeTime } from '../db-ops/records.ts'
import { noteNewTime } from '../db-ops/row-versions.ts'

/** A deleted day counts as an empty text. Null when it can't be read. */
function readText({ content, deleted_at }: Pick<EntryRow, 'content' | 'deleted_at'>): EntryBlock[] | null {
  return deleted_at === null ? readBlocks(content) : []
}

const isSameText = (a: EntryBlock[], b: EntryBlock[]) => JSON.stringify(a) === JSON.stringify(b)

/**
 * Joins an unsynced day with what was pulled of it. False when the joined day is exactly the pulled one, which the caller
 * then stores.
 */
export function joinDay(local: EntryRow, pulled: EntryRow): boolean {
  const [mine, theirs] = [readText(local), readText(pulled)]
  if (!mine) return false
  const isLocalLater = !theirs || Date.parse(local.updated_at) > Date.parse(pulled.updated_at)
  const newer = isLocalLater ? mine : theirs
  const text =
    !theirs || isSameText(mine, theirs)
      ? mine
      : joinTexts(getCommonText(local.id, theirs), newer, isLocalLater ? theirs : mine)

  // Everything else is the later writer's, but a day stays finished only with the text that was finished.
  const later = isLocalLater ? local : pulled
  const content = isContentEmpty(JSON.stringify(text)) ? null : JSON.stringify(text)
  const deleted_at = content === null ? (later.deleted_at ?? local.deleted_at ?? pulled.deleted_at) : null
  const is_finished = later.is_finished && isSameText(text, newer)
  const isLike = (day: EntryRow, itsText: EntryBlock[]) =>
    isSameText(text, itsText) && is_finished === day.is_finished && (deleted_at === null) === (day.deleted_at === null)

  if (theirs && isLike(pulled, theirs)) {
    if (isLike(local, mine)) noteNewTime(local.id, local.updated_at, pulled.updated_at)
    return false
  }
  const now = writeTime(pulled.updated_at)
  // Complete, so that the compiler asks for each new column of a day.
  const joined: Omit<EntryRow, 'id' | 'entry_date' | 'updated_at' | 'sync_status'> = {
    content,
    word_count: countWords(content),
    is_finished,
    deleted_at,
  }
  updateRow('entries', local.id, joined, now)
  if (isLike(local, mine)) noteNewTime(local.id, local.updated_at, now)
  db()
    .prepare('insert or replace into unsynced_days (entry_id, common_text) values (?, ?)')
    .run(local.id, theirs && JSON.stringify(theirs))
  db().prepare('insert or ignore into joined_days values (?)').run(local.id)
  return true
}

/** What device and backend last had in common. This device's own words, come back unconfirmed, are such a text too. */
function getCommonText(entryId: string, theirs: EntryBlock[]): EntryBlock[] | null {
  const day = db().prepare<[string], UnsyncedDayRow>('select * from unsynced_days where entry_id = ?').get(entryId)
  const pushed = day?.pushed_text ? readBlocks(day.pushed_text) : null
  if (pushed && isSameText(pushed, theirs)) return theirs
  return day ? readBlocks(day.common_text) : null
}

/** After a complete pull: a joined day has the images that its text shows, and no analysis of another text. */
export async function settleJoinedDays(): Promise<void> {
  const months: SynthesisPeriod[] = []
  const joined = db()
    .prepare<[], AnalysisEntry>(`
      select entry_id as entryId, entry_date as entryDate from joined_days join entries on entries.id = entry_id`)
    .all()
  for (const { entryId, entryDate } of joined) {
    db().transaction(() => {
      const day = getEntryById(entryId)
      const now = writeTime()
      if (day)
        reconcileEntryAttachmentsInTransaction(entryId, collectAttachmentIds(parseEntryContent(day.content)), now)
      if (day ? !day.is_finished || hasPulledAnalysis(entryId) : hasLateFinds(entryId)) {
        takeBackFromOthers([entryId])
        months.push(...forgetAnalyses([{ entryId, entryDate }], now).staleMonths)
      }
      db().prepare('delete from joined_days where entry_id = ?').run(entryId)
    })()
    await nextTurn()
  }
  if (joined.length > 0) notifyLocalWrite('joining of days', months)
}

/** Of a finished day, one that this device has begun is of the text that stands here, and not synced yet. */
function hasPulledAnalysis(entryId: string): boolean {
  const pulled = db().prepare(`
    select 1 from entry_analysis where entry_id = ? and sync_status = 'synced' and deleted_at is null`)
  return pulled.get(entryId) !== undefined
}

/** Whoever deletes a day sees to all that it led to, but for what another device has found before it heard of that. */
function hasLateFinds(entryId: string): boolean {
  const found = db().prepare(`
    select 1 from entry_analysis where entry_id = @entryId and deleted_at is null
    union all select 1 from moments where entry_id = @entryId and deleted_at is null`)
  return found.get({ entryId }) !== undefined
}
