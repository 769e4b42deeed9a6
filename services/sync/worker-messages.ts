/**
 * The messages between the main process and the sync worker. The worker talks to the backend, encrypts and decrypts.
 * Only the main process opens the journal's file, and it answers the worker's database requests one at a time.
 */

import type { SyncOutcome } from '#shared/sync-status.ts'
import type { SyncTableConfig } from '#shared/sync-tables.ts'
import type { SyncIssue } from '../backend/errors.ts'

type SyncedTable = SyncTableConfig['name']

/** "restore" only pulls, into an empty journal. "upgrade" also replaces old ciphertext formats on the backend. */
export type SyncWorkerMode = 'normal' | 'upgrade' | 'restore'

/** Holds the journal's key, so it must never reach a log. */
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
  /** A new access token, since a cycle can last longer than the one that it began with. */
  | { type: 'token'; accessToken: string }
  | SyncDatabaseAnswer

export type FromSyncWorker = SyncDatabaseRequest | SyncReport | { type: 'result'; payload: SyncResult }

/** What the worker reports while a cycle is running. */
export type SyncReport =
  /** Everything has been exchanged except photos. `pulled` has the results of the pull. */
  | { type: 'rows-done'; pulled: TablePullResult[] }
  /** How many rows an upgrade has processed so far. */
  | { type: 'progress'; processed: number }

export interface SyncDatabaseRequest {
  type: 'db-request'
  requestId: string
  method: keyof SyncDatabase
  args: unknown[]
}

export type SyncDatabaseAnswer =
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
  /** Whether photos still have to be downloaded, because the time for photos in this cycle was over. */
  arePhotosMissing?: boolean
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
  /** Number of rows that changed something on this device. */
  pulled: number
  /** Number of rows that changed nothing on this device. */
  conflicts: number
  /**
   * Number of rows that refer to a row that hasn't arrived yet. They weren't stored; the next cycle pulls them again.
   */
  waiting: number
  error?: SyncIssue
  /** The tables because of which this one was skipped. */
  failedDependencies?: SyncedTable[]
}

export interface TablePushResult {
  table: SyncedTable
  status: 'success' | 'failed' | 'skipped'
  pushed: number
  errors: number
  /**
   * Photos still have to be uploaded, and the rows that refer to them wait as well. This makes a cycle "partial" even
   * if every table succeeded. Work that doesn't need photos can still go on.
   */
  isWaitingForPhotos?: true
  error?: SyncIssue
  failedDependencies?: SyncedTable[]
}

// ---- the worker's access to the journal's file

/**
 * A row of a synced table, without `sync_status`. Its values have the types of the table's record in `db/records`, such
 * as booleans and lists, and not those that SQLite stores.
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
   * Fields that couldn't be decrypted. They arrive empty, and the text of a day as `UNREADABLE_TEXT`. A device that
   * still has their content keeps it and pushes it again.
   */
  unreadable?: string[]
}

/**
 * Replaces the text of a day that couldn't be decrypted. It isn't a valid document, so the page says that the day can't
 * be opened. That way, nobody overwrites a text that other devices may still be able to read.
 */
export const UNREADABLE_TEXT = 'unreadable'

export interface PulledApplyResult {
  applied: number
  conflicts: number
  /** Ids of the rows that weren't stored, because they refer to a row that isn't in the journal yet. */
  waiting: string[]
  /** The rows that they refer to. */
  missing: MissingRow[]
}

/** A row that another one refers to. */
export interface MissingRow {
  table: SyncedTable
  id: string
}

export interface SyncCursor {
  lastRemoteUpdatedAt: string | null
  lastRemoteId: string | null
  /** Only for `GC_META_KEY`: the time up to which this device has removed old deletions. */
  gcEpoch?: string | null
}

/** The row of `sync_state` that holds the garbage collection (GC) epoch, in place of a table's cursor. */
export const GC_META_KEY = '__gc_epoch__'

/**
 * Used as the GC epoch when the backend can't have forgotten any deletion. Rows that are missing there then count as
 * lost, and are pushed again.
 */
export const NO_GC_EPOCH = '0000-01-01T00:00:00.000Z'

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
  /** Removes some of the old deletions, since all at once would block the window. Returns whether any are left. */
  garbageCollectLocal(gcEpoch: string): boolean

  /** Stores pulled rows. Send them in the order of the backend's times, and at most `APPLY_SIZE` at once. */
  applyPulledRecords(table: SyncedTable, records: PulledRecord[]): PulledApplyResult
  /** Called once in every cycle, after all tables have been pulled and before the first row is pushed. */
  finishPull(results: TablePullResult[]): void

  resetSyncingToDirty(): void
  /** Returns rows with unsynced changes: by `updated_at`, oldest first, and images by their day, newest first. */
  claimDirtyRowsForPush(table: SyncedTable, limit: number): LocalSyncRecord[]
  markSyncedBatch(table: SyncedTable, rows: SyncAcknowledgement[]): void
  resetToDirtyBatch(table: SyncedTable, ids: string[]): void
  /**
   * Gives a row the id under which the backend has the same thing, such as a day or a pin. References to the row change
   * as well, and it becomes dirty again.
   */
  adoptRemoteId(table: SyncedTable, id: string, remoteId: string): void

  /** Returns synced rows in the order of their ids, beginning after `afterId`. */
  listSyncedRows(
    table: SyncedTable,
    afterId: string | null,
    limit: number,
  ): Pick<LocalSyncRecord, 'id' | 'deleted_at'>[]
  /**
   * Handles synced rows that the backend doesn't have. Those from before the epoch were deleted elsewhere, and are
   * removed unless another row refers to them. All others become dirty. Call this for the tables in the reverse order
   * of `SYNCED_TABLES`, so that rows are removed before the rows that they refer to.
   */
  resolveMissingRows(table: SyncedTable, ids: string[], gcEpoch: string): void
  /**
   * Handles a row that the backend refused because it lacks the row's parent. If the parent is deleted here, the row is
   * deleted too. Otherwise the parent is pushed again. Returns false if the row has no parent in the journal.
   */
  resolveMissingParent(table: SyncedTable, id: string): boolean

  /** Returns all images that aren't deleted, newest day first. */
  getAllActiveAttachmentFileRecords(): AttachmentFileRecord[]
  /** Returns the images whose files couldn't be opened on this device since the last call. */
  takeDamagedImageIds(): string[]
  /** Returns the images whose files must be kept: the live ones, and for undo those deleted within the last day. */
  getKeptAttachmentIds(): string[]
  /** Returns which of these images a day's text still shows, even if their rows are deleted. Keep their files too. */
  getShownAttachmentIds(ids: string[]): string[]
}

/** Rows in one request to the main process. More would block it for longer than a keystroke may wait. */
export const APPLY_BATCH_SIZE = 50
