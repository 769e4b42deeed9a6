/** Converts a local row to one of the backend's table, and encrypts it. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { toBase64 } from '#services/crypto/encoding.ts'
import type { LocalSyncRecord } from '#services/sync/worker-messages.ts'
import {
  type MomentSignificance,
  normalizeMomentSignificance,
  normalizeMomentSignificanceScore,
  significanceScoreToLegacySignificance,
} from '#shared/memory-vocabulary.ts'
import { COLUMNS_OF } from '#shared/sync-tables.ts'
import { encryptRecordFields, type JournalOwner } from './field-encryption.ts'

/**
 * Numbers for devices with an old version of the program, which knows neither categories nor scores. Each number is
 * converted back to the same category.
 */
const LEGACY_IMPORTANCE: Record<MomentSignificance, number> = { low: 0.2, medium: 0.5, high: 0.9 }

/** Leaves out columns that the row doesn't have, so that they keep their values on the backend. */
export function toRemoteSyncRecord(table: SyncedTable, row: LocalSyncRecord, owner: JournalOwner) {
  const values = { ...row, ...VALUE_CONVERTERS[table]?.(row), user_id: owner.userId } as Record<string, unknown>
  // The backend itself sets `updated_at`.
  const isSent = (column: string) => column !== 'updated_at' && values[column] !== undefined
  const columns = COLUMNS_OF.get(table)?.filter(isSent) ?? []
  const remote = Object.fromEntries(columns.map((column) => [column, values[column]]))
  return encryptRecordFields(table, { ...remote, id: row.id, user_id: owner.userId }, owner)
}

const VALUE_CONVERTERS: Partial<Record<SyncedTable, (row: LocalSyncRecord) => Record<string, unknown>>> = {
  moments: getSignificanceColumns,
  moment_embeddings: ({ vector }) => ({ vector: vector instanceof Uint8Array ? toBase64(Buffer.from(vector)) : null }),
}

function getSignificanceColumns({ significance, significance_score, enrichment_status, importance }: LocalSyncRecord) {
  const isPending = significance === null && significance_score === null && enrichment_status === 'not_enriched'
  const known = isPending ? null : normalizeMomentSignificance(significance ?? importance)
  const score = normalizeMomentSignificanceScore(significance_score, known)
  if (score === null) return { significance_score: null, significance: null, importance: null }
  const category = significanceScoreToLegacySignificance(score)
  return { significance_score: score, significance: category, importance: LEGACY_IMPORTANCE[category] }
}
