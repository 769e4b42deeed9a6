/** Which months are ready to be told. Conditions of a statement in which `month.key` is the month. */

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
