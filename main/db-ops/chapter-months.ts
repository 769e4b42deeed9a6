/** Which months are ready to be told, and which is told next. The conditions are those of a statement with a `month.key`. */

import type { MonthKey } from '#shared/day-key.ts'
import { getLocalMonthKey } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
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
  where entry_date ${IN_MONTH} and entries.deleted_at is null
    and case when is_finished and status in ('done', 'failed') then 0 else content is not null end)`

/** One that could not be matched for now, or a thread's profile that it waited for, holds up nothing. */
const HAS_UNMATCHED_IMAGES = `exists (
  select 1 from entries
  join entry_analysis on entry_analysis.entry_id = entries.id and entry_analysis.deleted_at is null and status = 'done'
  join entry_attachments as image on image.entry_id = entries.id and image.deleted_at is null
  where entry_date ${IN_MONTH} and entries.deleted_at is null and is_finished
    and attachment_type = 'image' and analysis_status = 'not_analyzed'
    and image.id not in (select value from json_each(@failedImages)))`

/**
 * The month whose chapter is written next: of those that have changed since they were told, or else of those that were not, the
 * newest. It has to be over, and ready to be told with its photographs.
 */
export function findMonthToWrite(except: MonthKey[], unreadable: string[]): SynthesisPeriod | null {
  const wanted = getDatabase()
    .prepare<object, MonthKey>(`
      select key from (
        select 1 as is_stale, period_key as key from syntheses
        where period_kind = 'month' and is_stale = 1 and deleted_at is null
        union all
        select distinct 0, substr(entry_date, 1, 7) from entries where deleted_at is null and substr(entry_date, 1, 7) not in (
          select period_key from syntheses
          where period_kind = 'month' and deleted_at is null and id not in (select value from json_each(@unreadable)))
      ) where key < @thisMonth and key not in (select value from json_each(@except))
      order by is_stale desc, key desc`)
    .pluck()
    .all({ thisMonth: getLocalMonthKey(), except: JSON.stringify(except), unreadable: JSON.stringify(unreadable) })
  const isReady = getDatabase()
    .prepare<object, 0 | 1>(`
      select ${HAS_MOMENTS} and not ${HAS_OPEN_DAYS} and not ${HAS_UNMATCHED_IMAGES} from (select @key as key) as month`)
    .pluck()
  const failedImages = getFailedImages()
  const key = wanted.find((key) => isReady.get({ key, failedImages }) === 1)
  return key ? { kind: 'month', key } : null
}
