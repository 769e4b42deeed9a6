/**
 * What the main process and the sync worker say to each other. The worker speaks to the backend, encrypts and decrypts;
 * the journal's file stays with the main process, which answers the worker's database requests one at a time.
 */

import type { SyncOutcome } from '#shared/sync-status.ts'
import type { SyncTableConfig } from '#shared/sync-tables.ts'
import type { SyncIssue } from '../backend/errors.ts'

type SyncedTable = SyncTableConfig['name']

/** "restore" only pulls, into an empty journal. "upgrade" also renews the encryption of what the backend holds. */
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
  /** A cycle can last longer than the token that it began with. */
  | { type: 'token'; accessToken: string }
  | SyncDatabaseAnswer

export type FromSyncWorker = SyncDatabaseRequest | SyncNews | { type: 'result'; payload: SyncResult }

/** What a cycle tells while it runs. */
export type SyncNews =
  /** All words have been exchanged, and only photos still travel. With what was pulled. */
  | { type: 'rows-done'; pulled: TablePullResult[] }
  /** How many rows an upgrade has handled. */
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
  /** One for each table, in the order of `SYNC_TABLES`. Missing when the cycle failed as a whole. */
  pullResults?: TablePullResult[]
  /** Empty after a restore. */
  pushResults?: TablePushResult[]
  /** Photos are still to be fetched, for which the time of the cycle was too short. */
  arePhotosMissing?: boolean
  /** Present when the cycle failed as a whole. */
  error?: string
  /** Every encrypted field on the backend has the present form. */
  upgradeVerified?: true
}

export function failedSyncResult(error: string): SyncResult {
  return { success: false, outcome: 'failed', error }
}

export interface TablePullResult {
  table: SyncedTable
  status: 'success' | 'failed' | 'skipped'
  /** Rows that changed something here. */
  pulled: number
  /** Rows that were no news. */
  conflicts: number
  /** Rows that arrived before a row that they refer to. The next cycle reads them again. */
  waiting: number
  error?: SyncIssue
  /** Why a table was skipped. */
  failedDependencies?: SyncedTable[]
}

export interface TablePushResult {
  table: SyncedTable
  status: 'success' | 'failed' | 'skipped'
  pushed: number
  errors: number
  /**
   * Photos are still to be sent, and rows wait with them. This alone makes a cycle "partial" although every table
   * succeeded, and holds up nothing that only needs the words.
   */
  isWaitingForPhotos?: true
  error?: SyncIssue
  failedDependencies?: SyncedTable[]
}

// ---- the journal's file, as the worker may use it

/**
 * A synced row without its `sync_status`, with the columns of its local table and the values of its record in
 * `db/records`: booleans, lists and bytes as such.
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
   * Fields whose ciphertext doesn't open. They arrive empty, a day's text as `UNREADABLE_TEXT`. A device that still has
   * their content keeps it and pushes it again.
   */
  unreadable?: string[]
}

/** No document, so the page says that this day can't be opened, and nobody writes over what other devices may still read. */
export const UNREADABLE_TEXT = 'unreadable'

export interface PulledApplyResult {
  applied: number
  conflicts: number
  /** Rows that refer to one that is not here yet, by id. Nothing of them is stored. */
  waiting: string[]
  missing: MissingRow[]
}

/** What another row refers to. */
export interface MissingRow {
  table: SyncedTable
  id: string
}

export interface SyncCursor {
  lastRemoteUpdatedAt: string | null
  lastRemoteId: string | null
  /** Only under `GC_META_KEY`: up to when this device has removed old deletions. */
  gcEpoch?: string | null
}

export const GC_META_KEY = '__gc_epoch__'

/** The epoch of a backend that has forgotten no deletion: what is missing there was lost, and is pushed again. */
export const NEVER = '0000-01-01T00:00:00.000Z'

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

/** The main process's operations for the worker. Each that writes does so in one transaction. */
export interface SyncDatabase {
  getSyncCursor(table: SyncedTable | typeof GC_META_KEY): SyncCursor
  updateSyncCursor(table: SyncedTable, lastRemoteUpdatedAt: string, lastRemoteId?: string): void
  setGcEpoch(gcEpoch: string): void
  /** Removes a part of the old deletions and answers whether some are left, so that nobody waits for all of them. */
  garbageCollectLocal(gcEpoch: string): boolean

  /** Rows in the order of the backend's times, at most `APPLY_SIZE` at once. */
  applyPulledRecords(table: SyncedTable, records: PulledRecord[]): PulledApplyResult
  /** Comes once in every cycle, when all tables have been read and before the first row is pushed. */
  finishPull(results: TablePullResult[]): void

  resetSyncingToDirty(): void
  /** By `updated_at`, oldest first; images by their day, newest first. */
  claimDirtyRowsForPush(table: SyncedTable, limit: number): LocalSyncRecord[]
  markSyncedBatch(table: SyncedTable, rows: SyncAcknowledgement[]): void
  resetToDirtyBatch(table: SyncedTable, ids: string[]): void
  /**
   * The backend has a row for the same thing, such as a day or a pin, under another id. The one here takes that id, with all
   * that refers to it, and is dirty again.
   */
  takeRemoteId(table: SyncedTable, id: string, remoteId: string): void

  /** Synced rows after the given one, in the order of their ids. */
  listSyncedRows(
    table: SyncedTable,
    afterId: string | null,
    limit: number,
  ): Pick<LocalSyncRecord, 'id' | 'deleted_at'>[]
  /**
   * For a device that was away for longer than the backend remembers deletions: these synced rows are not on the backend.
   * What is older than the epoch was deleted elsewhere and goes, unless an unsynced row refers to it. All others become
   * dirty. Tables come in the reverse order of `SYNCED_TABLES`, children first.
   */
  settleMissingRows(table: SyncedTable, ids: string[], gcEpoch: string): void
  /**
   * The backend lacks what this row refers to. Either goes: the row with a deleted parent, or the parent to the backend. False
   * when the row refers to nothing in the journal.
   */
  settleOrphan(table: SyncedTable, id: string): boolean

  /** The live images, newest day first. */
  getAllActiveAttachmentFileRecords(): AttachmentFileRecord[]
  /** Images whose files here could not be opened since this was asked last. */
  takeDamagedImageIds(): string[]
  /** Images whose files stay: the live ones, and those deleted within the last day, for undo. */
  getKeptAttachmentIds(): string[]
  /** Those among these that a text still shows, whatever became of their rows. Their files stay too. */
  getShownAttachmentIds(ids: string[]): string[]
}

/** More rows at once would hold up the main process for longer than a keystroke may wait. */
export const APPLY_SIZE = 50
