import type { SyncedTable } from '#db/records/synced-tables.ts'

const MAX_BATCH_SIZES: Partial<Record<SyncedTable, number>> = { entries: 25, syntheses: 10, monthly_syntheses: 10 }

/**
 * Returns how many rows of a table to exchange with the main process in one request. Tables with long texts get less
 * than the usual number, because a large request would block the main process, and so the window.
 */
export const getBatchSize = (table: SyncedTable, usualSize: number) =>
  Math.min(usualSize, MAX_BATCH_SIZES[table] ?? usualSize)
