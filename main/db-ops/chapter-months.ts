/** Which months are ready to be told, and which is told next. The conditions are those of a statement with a `month.key`. */

import type { MonthKey } from '#shared/day-key.ts'
import { getLocalMonthKey } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { db } from '../db/connection.ts'
import { getFailedImages } from './failed-images.ts'

const IN_MONTH = "between month.key || '-01' and month.key || '-31'"

export const HAS_MOMENTS = `exists (
  select 1 from moments
  join entries on entries.id = moments.entry_id and entries.deleted_at is null and is_finished
  join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null and status = 'done'
  where date ${IN_MONTH} and moments.deleted_at is null)`

/** A day whose analysis failed holds up nothing. One that was emptied is no day any more, though its row stays. */
export const HAS_OPEN_DAYS = `exists (
  select 1 from entries
  left join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null
  where entry_date ${IN_MONTH} and entries.deleted_at is null and content is not null
    and not (is_finished and coalesce(status, 'idle') in ('done', 'failed')))`

/** One that could not be matched for now, or a thread's profile that it waited for, holds up nothing. */
const HAS_UNMATCHED_IMAGES = `exists (
  select 1 from entries
  join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null and status = 'done'
  join entry_attachments as image on image.entry_id = entries.id and image.deleted_at is null
  where entry_date ${IN_MONTH} and entries.deleted_at is null and is_finished
    and attachment_type = 'image' and analysis_status = 'not_analyzed'
    and image.id not in (select value from json_each(@failedImages)))`

/**
 * The month whose chapter is written next: of those that were written from something else, or of those without one, the newest.
 * It has to be over, and ready to be told with its photographs.
 */
export function findMonthToWrite(except: MonthKey[], unreadable: string[], now = new Date()): SynthesisPeriod | null {
  const key = db()
    .prepare<object, MonthKey>(`
      select month.key from (
        select distinct substr(entry_date, 1, 7) as key from entries where entry_date < @today and deleted_at is null
      ) as month
      left join syntheses as chapter
        on period_kind = 'month' and period_key = month.key and chapter.deleted_at is null
      where month.key not in (select value from json_each(@except))
        and (chapter.id is null or is_stale or chapter.id in (select value from json_each(@unreadable)))
        and ${HAS_MOMENTS} and not ${HAS_OPEN_DAYS} and not ${HAS_UNMATCHED_IMAGES}
      order by coalesce(is_stale, 0) desc, month.key desc limit 1`)
    .pluck()
    .get({
      today: getLocalMonthKey(now),
      except: JSON.stringify(except),
      unreadable: JSON.stringify(unreadable),
      failedImages: getFailedImages(),
    })
  return key ? { kind: 'month', key } : null
}
