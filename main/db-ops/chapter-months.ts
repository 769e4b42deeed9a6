/**
 * Decides which months can have a chapter, and which chapter is written next. A chapter is a text that the AI writes
 * about a month. The SQL conditions in this file are for queries in which `month.key` is the month, such as "2026-03".
 */

import type { MonthKey } from '#shared/day-key.ts'
import { getLocalMonthKey } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { HAS_READABLE_TEXT } from './entry-analysis.ts'
import { getFailedImageIdsAsJson } from './failed-images.ts'

const IN_MONTH = "between month.key || '-01' and month.key || '-31'"

export const MONTH_HAS_MOMENTS = `exists (
  select 1 from moments
  join entries on entries.id = moments.entry_id and entries.deleted_at is null and is_finished
  join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null and status = 'done'
  where date ${IN_MONTH} and moments.deleted_at is null)`

/**
 * Whether the month still has a day that isn't finished or isn't analysed. Days don't count if their analysis failed,
 * or if their text is empty or can't be decrypted.
 */
export const MONTH_HAS_OPEN_DAYS = `exists (
  select 1 from entries
  left join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null
  where entry_date ${IN_MONTH} and entries.deleted_at is null
    and case when is_finished and status in ('done', 'failed') then 0 else ${HAS_READABLE_TEXT} end)`

/**
 * Whether the month has an image that isn't matched with a moment yet. Images whose matching failed don't count, so
 * that they don't delay the chapter.
 */
const MONTH_HAS_UNMATCHED_IMAGES = `exists (
  select 1 from entries
  join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null and status = 'done'
  join entry_attachments as image on image.entry_id = entries.id and image.deleted_at is null
  where entry_date ${IN_MONTH} and entries.deleted_at is null and is_finished
    and attachment_type = 'image' and analysis_status = 'not_analyzed'
    and image.id not in (select value from json_each(@failedImages)))`

/**
 * Returns the month whose chapter is written next, or null if there is none. A month is only chosen when all its days
 * and images have been analysed.
 */
export function findNextChapterMonth(
  skippedMonths: MonthKey[],
  unreadableChapterIds: string[],
): SynthesisPeriod | null {
  const failedImages = getFailedImageIdsAsJson()
  const selectIsReady = getDatabase()
    .prepare<object, 0 | 1>(`
      select ${MONTH_HAS_MOMENTS} and not ${MONTH_HAS_OPEN_DAYS} and not ${MONTH_HAS_UNMATCHED_IMAGES}
      from (select @key as key) as month`)
    .pluck()
  const isReady = (key: MonthKey) => selectIsReady.get({ key, failedImages }) === 1
  const nextMonth = getMonthsToWrite(skippedMonths, unreadableChapterIds).find(isReady)
  return nextMonth ? { kind: 'month', key: nextMonth } : null
}

/**
 * Returns the past months whose chapters are outdated, and then those that have no readable chapter. The newest month
 * comes first in both groups.
 */
function getMonthsToWrite(skippedMonths: MonthKey[], unreadableChapterIds: string[]): MonthKey[] {
  const monthsWithStaleChapter = `
    select 1 as is_stale, period_key as key from syntheses
    where period_kind = 'month' and is_stale = 1 and deleted_at is null`
  const monthsWithReadableChapter = `
    select period_key from syntheses
    where period_kind = 'month' and deleted_at is null and id not in (select value from json_each(@unreadable))`
  const monthsWithoutReadableChapter = `
    select distinct 0, substr(entry_date, 1, 7) from entries
    where deleted_at is null and substr(entry_date, 1, 7) not in (${monthsWithReadableChapter})`
  return getDatabase()
    .prepare<object, MonthKey>(`
      select key from (${monthsWithStaleChapter} union all ${monthsWithoutReadableChapter})
      where key < @thisMonth and key not in (select value from json_each(@except))
      order by is_stale desc, key desc`)
    .pluck()
    .all({
      thisMonth: getLocalMonthKey(),
      except: JSON.stringify(skippedMonths),
      unreadable: JSON.stringify(unreadableChapterIds),
    })
}
