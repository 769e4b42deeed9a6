/** Converts a local row to a row of the backend's table, and encrypts it. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { toBase64 } from '#services/crypto/encoding.ts'
import type { LocalSyncRecord } from '#services/sync/worker-messages.ts'
import {
  type MomentSignificance,
  normalizeMomentSignificance,
  normalizeMomentSignificanceScore,
  significanceScoreToLegacySignificance,
} from '#shared/memory-vocabulary.ts'
import { SYNCED_COLUMNS } from '#shared/sync-tables.ts'
import { encryptRecordFields, type JournalOwner } from './field-encryption.ts'

/**
 * The number that stands for each category of significance on devices with an early version of the program. These
 * devices know only this number. When it is pulled, it is converted to the same category again.
 */
const LEGACY_IMPORTANCE: Record<MomentSignificance, number> = { low: 0.2, medium: 0.5, high: 0.9 }

/**
 * Converts a row to the form in which it is pushed, and encrypts it. Columns that the row doesn't have are left out, so
 * that their values on the backend don't change.
 */
export function toRemoteSyncRecord(table: SyncedTable, row: LocalSyncRecord, owner: JournalOwner) {
  const values: Record<string, unknown> = { ...row, ...VALUE_CONVERTERS[table]?.(row) }
  const remote: Record<string, unknown> = {}
  for (const column of SYNCED_COLUMNS.get(table) ?? []) {
    const isSetByBackend = column === 'updated_at'
    if (!isSetByBackend && values[column] !== undefined) remote[column] = values[column]
  }
  return encryptRecordFields(table, { ...remote, id: row.id, user_id: owner.userId }, owner)
}

/** Functions that convert the columns that the backend stores in another format than this device. */
const VALUE_CONVERTERS: Partial<Record<SyncedTable, (row: LocalSyncRecord) => Record<string, unknown>>> = {
  moments: getSignificanceColumns,
  moment_embeddings: ({ vector }) => ({ vector: vector instanceof Uint8Array ? toBase64(Buffer.from(vector)) : null }),
}

function getSignificanceColumns({ significance, significance_score, enrichment_status, importance }: LocalSyncRecord) {
  const isNotAssessedYet = significance === null && significance_score === null && enrichment_status === 'not_enriched'
  const knownCategory = isNotAssessedYet ? null : normalizeMomentSignificance(significance ?? importance)
  const score = normalizeMomentSignificanceScore(significance_score, knownCategory)
  if (score === null) return { significance_score: null, significance: null, importance: null }
  const category = significanceScoreToLegacySignificance(score)
  return { significance_score: score, significance: category, importance: LEGACY_IMPORTANCE[category] }
}
