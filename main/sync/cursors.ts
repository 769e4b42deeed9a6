/**
 * Stores how far each table has been pulled, and the garbage collection (GC) epoch. Rows that were deleted before this
 * epoch have been removed permanently from this device.
 */

import type { SyncStateRow } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import { GC_META_KEY, type SyncCursor } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { requireSyncTable } from './sync-store.ts'

export function getSyncCursor(table: SyncedTable | typeof GC_META_KEY): SyncCursor {
  if (table === GC_META_KEY) return { lastRemoteUpdatedAt: null, lastRemoteId: null, gcEpoch: getGcEpoch() }
  const state = findSyncState(requireSyncTable(table))
  return {
    lastRemoteUpdatedAt: state?.last_remote_updated_at ?? null,
    lastRemoteId: state?.last_remote_id ?? null,
  }
}

const getGcEpoch = () => findSyncState(GC_META_KEY)?.gc_epoch ?? null

function findSyncState(tableName: string): SyncStateRow | undefined {
  return getDatabase().prepare<[string], SyncStateRow>('select * from sync_state where table_name = ?').get(tableName)
}

export function updateSyncCursor(table: SyncedTable, lastRemoteUpdatedAt: string, lastRemoteId?: string): void {
  if (!lastRemoteUpdatedAt) throw new Error('Sync cursor timestamp is required')
  if (lastRemoteId !== undefined && !lastRemoteId) {
    throw new Error('Sync cursor id must be a non-empty string when provided')
  }
  getDatabase()
    .prepare(`
      insert into sync_state (table_name, last_remote_updated_at, last_remote_id) values (?, ?, ?)
      on conflict (table_name) do update set
        last_remote_updated_at = excluded.last_remote_updated_at, last_remote_id = excluded.last_remote_id`)
    .run(requireSyncTable(table), lastRemoteUpdatedAt, lastRemoteId ?? null)
}

export function setGcEpoch(gcEpoch: string): void {
  getDatabase()
    .prepare(`
      insert into sync_state (table_name, gc_epoch) values (?, ?)
      on conflict (table_name) do update set gc_epoch = excluded.gc_epoch`)
    .run(GC_META_KEY, requireGcEpoch(gcEpoch))
}

/**
 * Returns whether a sync cycle has ever succeeded on this device. Until then, the garbage collection (GC) epoch is
 * null, because only a successful cycle stores it.
 */
export const hasSyncedOnce = () => getGcEpoch() !== null

export function requireGcEpoch(gcEpoch: string): string {
  if (!gcEpoch?.trim()) throw new Error('GC epoch is required')
  return gcEpoch
}
