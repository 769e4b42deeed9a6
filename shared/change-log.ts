import type { ChangeLogRow } from '#db/records/local-state.ts'

/** A change in the journal, as the window reads it. Without an `entity_id`, any row of the table may have changed. */
export type ChangeLogRecord = Omit<ChangeLogRow, 'processed_at'>
