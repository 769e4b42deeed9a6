/**
 * The messages between the main process and the sync worker. The worker exchanges rows with the backend, and encrypts
 * and decrypts them. Only the main process opens the database. It handles the worker's database requests one at a time.
 */

import type { SyncOutcome } from '#shared/sync-status.ts'
import type { SyncTableConfig } from '#shared/sync-tables.ts'
import type { SyncIssue } from '../backend/errors.ts'

type SyncedTable = SyncTableConfig['name']

/**
 * "restore" only pulls, into an empty journal. "upgrade" also re-encrypts rows on the backend that have an old format.
 */
export type SyncWorkerMode = 'normal' | 'upgrade' | 'restore'

/** Contains the journal's key, so it must never be logged. */
export interface SyncWorkerInit {
  mode: SyncWorkerMode
  userId: string
  accessToken: string
  /** The data-encryption key, as 64 hexadecimal characters. */
  encryptionKey: string
  attachmentsDir: string
  supabaseUrl: string
  supabasePublishableKey: string
}

export type ToSyncWorker =
  | { type: 'start'; payload: SyncWorkerInit }
  /** A new access token, because a cycle can last longer than its first token is valid. */
  | { type: 'token'; accessToken: string }
  | SyncDatabaseResponse

export type FromSyncWorker = SyncDatabaseRequest | SyncReport | { type: 'result'; payload: SyncResult }

/** What the worker reports while a cycle is running. */
export type SyncReport =
  /** Everything has been exchanged except images. `pulled` has the results of the pull. */
  | { type: 'rows-done'; pulled: TablePullResult[] }
  /** How many rows an upgrade has processed so far. */
  | { type: 'progress'; processed: number }

export interface SyncDatabaseRequest {
  type: 'db-request'
  requestId: string
  method: keyof SyncDatabase
  args: unknown[]
}

export type SyncDatabaseResponse =
  { type: 'db-reply'; requestId: string; result?: unknown } | { type: 'db-error'; requestId: string; error: string }

export const SYNC_WORKER_EXIT_CODE = { success: 0, failed: 1, partial: 2 } satisfies Record<SyncOutcome, number>

// ---- the result of a cycle

export interface SyncResult {
  success: boolean
  outcome: SyncOutcome
  /** One result for each table, in the order of `SYNC_TABLES`. Missing if the cycle failed as a whole. */
  pullResults?: TablePullResult[]
  /** Empty after a restore. */
  pushResults?: TablePushResult[]
  /** Whether images still have to be downloaded, because this cycle's time for images was over. */
  areImagesMissing?: boolean
  /** Present if the cycle failed as a whole. */
  error?: string
  /** Set by an upgrade once it has checked that every encrypted field on the backend has the current format. */
  upgradeVerified?: true
}

export function failedSyncResult(error: string): SyncResult {
  return { success: false, outcome: 'failed', error }
}

export interface TablePullResult {
  table: SyncedTable
  status: 'success' | 'failed' | 'skipped'
  /** Number of rows that were applied, because they changed something on this device. */
  pulled: number
  /** Number of rows that weren't applied, because the local version was kept or was the same. */
  conflicts: number
  /**
   * Number of rows that weren't stored, because they refer to a row that this device doesn't have yet. The next cycle
   * pulls them again.
   */
  waiting: number
  error?: SyncIssue
  /** If this table was skipped: the tables that it depends on and that weren't pulled. */
  failedDependencies?: SyncedTable[]
}

export interface TablePushResult {
  table: SyncedTable
  status: 'success' | 'failed' | 'skipped'
  pushed: number
  errors: number
  /**
   * Set if images still have to be uploaded. The cycle is "partial" then, even if every table succeeded. Work that
   * doesn't need images can begin all the same.
   */
  isWaitingForImages?: true
  error?: SyncIssue
  failedDependencies?: SyncedTable[]
}

// ---- the worker's access to the database

/**
 * A row of a synced table, without `sync_status`. Its values have the types that `db/records` declares for the table,
 * such as booleans and lists. SQLite stores these as numbers and text.
 */
export interface LocalSyncRecord {
  id: string
  updated_at: string
  deleted_at: string | null
  [column: string]: unknown
}

export interface PulledRecord {
  row: LocalSyncRecord
  /**
   * The fields that couldn't be decrypted. In `row`, they are empty, except for the text of a day, which is
   * `UNREADABLE_TEXT`. A device that still has their content keeps it, and pushes it again.
   */
  unreadable?: string[]
}

/**
 * The content of a day whose text couldn't be decrypted. This placeholder isn't a valid document, so the page refuses
 * to open the day. Otherwise the user could overwrite a text that other devices may still be able to read.
 */
export const UNREADABLE_TEXT = 'unreadable'

export interface PulledApplyResult {
  applied: number
  conflicts: number
  /** Ids of the rows that weren't stored, because they refer to a row that this device doesn't have yet. */
  waiting: string[]
  missing: MissingRow[]
}

/** A row that a pulled row refers to, but that this device doesn't have yet. */
export interface MissingRow {
  table: SyncedTable
  id: string
}

export interface SyncCursor {
  lastRemoteUpdatedAt: string | null
  lastRemoteId: string | null
  /** Only for `GC_META_KEY`: rows that were deleted before this time have been removed permanently from this device. */
  gcEpoch?: string | null
}

/** Name of the row of `sync_state` that contains the garbage collection (GC) epoch instead of a table's cursor. */
export const GC_META_KEY = '__gc_epoch__'

/**
 * Pass this to `deleteOrMarkAsDirty` instead of the GC epoch if the backend may have lost the rows. No rows are deleted
 * then, and all of them are pushed again.
 */
export const EPOCH_BEFORE_ALL_ROWS = '0000-01-01T00:00:00.000Z'

/** The backend's confirmation that it has stored a pushed row. */
export interface SyncAcknowledgement {
  id: string
  /** The row's `updated_at` on the backend, exactly as the backend writes it. */
  serverUpdatedAt: string
}

export interface AttachmentFileRecord {
  id: string
  storage_key: string
  metadata: string
}

/** The database operations that the worker can request from the main process. */
export interface SyncDatabase {
  getSyncCursor(table: SyncedTable | typeof GC_META_KEY): SyncCursor
  updateSyncCursor(table: SyncedTable, lastRemoteUpdatedAt: string, lastRemoteId?: string): void
  setGcEpoch(gcEpoch: string): void
  /**
   * Deletes some of the old tombstones, since deleting all at once would block the window. Returns whether there may be
   * more.
   */
  garbageCollectLocal(gcEpoch: string): boolean

  /** Stores pulled rows. Send them in the order of the backend's times, and at most `APPLY_BATCH_SIZE` at once. */
  applyPulledRecords(table: SyncedTable, records: PulledRecord[]): PulledApplyResult
  /**
   * Does the work that needs a complete pull, such as cleaning up merged days. Call this once in every cycle, after all
   * tables have been pulled and before the first row is pushed.
   */
  cleanUpAndNotifyAfterPull(results: TablePullResult[]): void

  /** Marks rows as dirty again if an interrupted cycle has left them as "syncing". */
  resetSyncingToDirty(): void
  /** Marks dirty rows as syncing, and returns them: the oldest changes first, but images of the newest days first. */
  claimDirtyRowsForPush(table: SyncedTable, limit: number): LocalSyncRecord[]
  markSyncedBatch(table: SyncedTable, confirmations: SyncAcknowledgement[]): void
  /** Call this if claimed rows couldn't be pushed. Marks them as dirty again. */
  resetToDirtyBatch(table: SyncedTable, ids: string[]): void
  /**
   * Call this if the backend already has a row for the same thing, such as the same pin, but with another id. Changes
   * the id of the local row to the backend's id, `remoteId`. The row stays dirty.
   */
  adoptRemoteId(table: SyncedTable, id: string, remoteId: string): void

  /** Returns synced rows in the order of their ids, beginning after `afterId`. */
  listSyncedRows(
    table: SyncedTable,
    afterId: string | null,
    limit: number,
  ): Pick<LocalSyncRecord, 'id' | 'deleted_at'>[]
  /**
   * Handles synced rows that the backend doesn't have. Rows from before `gcEpoch` were deleted on another device, and
   * the backend has since removed them permanently. They are deleted on this device, too, unless another row refers to
   * them. All other rows become dirty, so that they are pushed again. Call this for the tables in the reverse order of
   * `SYNCED_TABLES`, so that rows are deleted before the rows that they refer to.
   */
  deleteOrMarkAsDirty(table: SyncedTable, ids: string[], gcEpoch: string): void
  /** Marks synced rows as dirty, because the backend has lost them or their files. */
  markLostRowsAsDirty(table: SyncedTable, ids: string[]): void
  /**
   * Handles a row that the backend has refused, because it doesn't have the row's parent (the row that it refers to).
   * If the parent is deleted on this device, the row is deleted, too. Otherwise the parent becomes dirty, so that it is
   * pushed again. Returns false if the row refers to no other row on this device.
   */
  deleteOrphanOrMarkParentAsDirty(table: SyncedTable, id: string): boolean

  /** Returns all images that aren't deleted, newest day first. */
  getAllActiveAttachmentFileRecords(): AttachmentFileRecord[]
  /** Returns the images whose files turned out to be damaged since the last call. */
  takeDamagedImageIds(): string[]
  /**
   * Returns the images whose files must be kept. Images that were deleted within the last day are included, because the
   * user may undo the deletion.
   */
  getKeptAttachmentIds(): string[]
  /**
   * Returns the ids of the given images that still occur in the text of a day. Their files must be kept, even if the
   * rows of the images are deleted.
   */
  getShownAttachmentIds(ids: string[]): string[]
}

/**
 * The maximum number of pulled rows in one request to the main process. More rows would block it for so long that
 * typing stutters.
 */
export const APPLY_BATCH_SIZE = 50
