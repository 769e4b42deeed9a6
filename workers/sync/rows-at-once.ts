import type { SyncedTable } from '#db/records/synced-tables.ts'

const LONG_TEXTS: Partial<Record<SyncedTable, number>> = { entries: 25, syntheses: 10, monthly_syntheses: 10 }

/** The main process serves the window in between, so it neither hands out nor takes in more than this in one go. */
export const rowsAtOnce = (table: SyncedTable, usual: number) => Math.min(usual, LONG_TEXTS[table] ?? usual)
