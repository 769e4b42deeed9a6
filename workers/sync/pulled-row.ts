/** A row of the backend in the shape of this device's own table. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { fromBase64 } from '#services/crypto/encoding.ts'
import { type LocalSyncRecord, type PulledRecord, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { DAY_KEY_PATTERN } from '#shared/day-key.ts'
import {
  MomentEmotionTagsSchema,
  normalizeMomentSignificance,
  normalizeMomentSignificanceScore,
  RelationTagsSchema,
  significanceScoreToLegacySignificance,
  ThreadTypeEnum,
} from '#shared/memory-vocabulary.ts'
import { COLUMNS_OF } from '#shared/sync-tables.ts'
import { encryptedFieldsOf } from './encrypted-fields.ts'
import { decryptField, type Owner, type RemoteRow } from './field-encryption.ts'

/** What is no text on this device is encrypted as one. */
const READERS: Partial<Record<SyncedTable, Record<string, (text: string) => unknown>>> = {
  moments: {
    significance_score: parsePulledSignificanceScore,
    emotion_tags: (text) => MomentEmotionTagsSchema.parse(JSON.parse(text)),
  },
  relations: {
    significance_score: parsePulledSignificanceScore,
    tags: (text) => RelationTagsSchema.parse(JSON.parse(text)),
  },
  moment_embeddings: { vector: fromBase64 },
}

/** Columns in which something has to stand. */
const NEVER_NULL = new Set([
  'entry_attachments.metadata',
  'quotes.content',
  'monthly_syntheses.content',
  'syntheses.content',
  'reflection_personas.name',
  'reflection_personas.instructions',
  'chat_messages.content',
])

export function toLocalSyncRecord(table: SyncedTable, remote: RemoteRow, owner: Owner): PulledRecord {
  const row = takeColumns(table, remote)
  const unreadable: string[] = []
  for (const field of encryptedFieldsOf(table)) {
    if (row[field] === null) continue
    try {
      const text = decryptField(table, remote, field, owner)
      row[field] = (READERS[table]?.[field] ?? String)(text)
    } catch {
      unreadable.push(field)
      row[field] = emptyValue(table, field)
    }
  }
  if (table === 'moments') Object.assign(row, normalizePulledMoment(row))
  // Whoever has the moment makes it a new vector, as for any that lacks one.
  if (table === 'moment_embeddings' && !row.vector) row.status = 'stale'
  if (table === 'moments') delete row.importance
  return unreadable.length > 0 ? { row, unreadable } : { row }
}

/** Only what was asked for: the names of columns become a part of statements here, so a backend may not choose them. */
function takeColumns(table: SyncedTable, remote: RemoteRow): LocalSyncRecord {
  const columns = COLUMNS_OF.get(table)?.filter((name) => name !== 'user_id' && Object.hasOwn(remote, name)) ?? []
  const row = Object.fromEntries(columns.map((name) => [name, remote[name]])) as LocalSyncRecord
  // Nothing vouches for what travels unsealed. A day names a file of the export, and a thread's type is read by models.
  for (const day of [row.entry_date, row.date]) if (day && !isDay(String(day))) throw new Error('Invalid pulled day')
  const isKnown = (type: unknown) => ThreadTypeEnum.safeParse(String(type).toUpperCase()).success
  return table === 'threads' && !isKnown(row.type) ? { ...row, type: null } : row
}

/** By the calendar alone: a few time zones once left out a day on which others have written. */
function isDay(text: string): boolean {
  const time = DAY_KEY_PATTERN.test(text) ? Date.parse(`${text}T00:00Z`) : Number.NaN
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}

function emptyValue(table: SyncedTable, field: string): string | null {
  if (table === 'entries' && field === 'content') return UNREADABLE_TEXT
  return NEVER_NULL.has(`${table}.${field}`) ? '' : null
}

function parsePulledSignificanceScore(text: string): number {
  const score = text.trim() ? Number(text) : Number.NaN
  if (!(score >= 0 && score <= 1)) throw new Error('Invalid pulled significance score')
  return score
}

/** Moments have had a number, then a category and now a score. Earlier versions still write only what they know. */
function normalizePulledMoment(moment: Record<string, unknown>) {
  const { significance, significance_score, importance, enrichment_status } = moment
  const isPending = !significance && significance_score === null && enrichment_status === 'not_enriched'
  const category = isPending ? null : normalizeMomentSignificance(significance ?? importance)
  const score = normalizeMomentSignificanceScore(significance_score, category)
  return {
    significance_score: score,
    significance: score === null ? null : significanceScoreToLegacySignificance(score),
    discovery_status: moment.discovery_status ?? 'done',
    linking_status: moment.linking_status ?? 'done',
  }
}
