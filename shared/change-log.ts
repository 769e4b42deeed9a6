import type { ChangeLogRow } from '#db/records/local-state.ts'

/** One change of the journal, as the window hears of it; without an `entity_id` the whole table may have changed. */
export type ChangeLogRecord = Omit<ChangeLogRow, 'processed_at'>
