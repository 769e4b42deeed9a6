/** A row of this device in the shape of the backend's table, with everything encrypted that a person wrote. */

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
import { encryptRecordFields, type Owner } from './field-encryption.ts'

/** For devices that know neither category nor score. Read back, each number leads to its category. */
const LEGACY_IMPORTANCE: Record<MomentSignificance, number> = { low: 0.2, medium: 0.5, high: 0.9 }

/** A column that the row lacks is left out, and keeps its value on the backend. */
export function toRemoteSyncRecord(table: SyncedTable, row: LocalSyncRecord, owner: Owner) {
  const values = { ...row, ...VALUES[table]?.(row), user_id: owner.userId } as Record<string, unknown>
  // The backend gives every write its own time.
  const isSent = (column: string) => column !== 'updated_at' && values[column] !== undefined
  const columns = COLUMNS_OF.get(table)?.filter(isSent) ?? []
  const remote = Object.fromEntries(columns.map((column) => [column, values[column]]))
  return encryptRecordFields(table, { ...remote, id: row.id, user_id: owner.userId }, owner)
}

const VALUES: Partial<Record<SyncedTable, (row: LocalSyncRecord) => Record<string, unknown>>> = {
  moments: withEverySignificance,
  moment_embeddings: ({ vector }) => ({ vector: vector instanceof Uint8Array ? toBase64(Buffer.from(vector)) : null }),
}

function withEverySignificance({ significance, significance_score, enrichment_status, importance }: LocalSyncRecord) {
  const isPending = significance === null && significance_score === null && enrichment_status === 'not_enriched'
  const known = isPending ? null : normalizeMomentSignificance(significance ?? importance)
  const score = normalizeMomentSignificanceScore(significance_score, known)
  if (score === null) return { significance_score: null, significance: null, importance: null }
  const category = significanceScoreToLegacySignificance(score)
  return { significance_score: score, significance: category, importance: LEGACY_IMPORTANCE[category] }
}
