/** Converts a row of the backend to one of the local table, and decrypts it. */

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
import { decryptField, type JournalOwner, type RemoteRow } from './field-encryption.ts'

/** Every value is encrypted as a text. These functions convert the text back if the local column has another type. */
const VALUE_PARSERS: Partial<Record<SyncedTable, Record<string, (text: string) => unknown>>> = {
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

/** Columns that can't be null. If their value is unreadable, they get an empty text. */
const NOT_NULL_COLUMNS = new Set([
  'entry_attachments.metadata',
  'quotes.content',
  'monthly_syntheses.content',
  'syntheses.content',
  'reflection_personas.name',
  'reflection_personas.instructions',
  'chat_messages.content',
])

export function toLocalSyncRecord(table: SyncedTable, remote: RemoteRow, owner: JournalOwner): PulledRecord {
  const row = pickRequestedColumns(table, remote)
  const unreadable: string[] = []
  for (const field of encryptedFieldsOf(table)) {
    if (row[field] === null) continue
    try {
      const text = decryptField(table, remote, field, owner)
      row[field] = (VALUE_PARSERS[table]?.[field] ?? String)(text)
    } catch {
      unreadable.push(field)
      row[field] = getUnreadablePlaceholder(table, field)
    }
  }
  if (table === 'moments') Object.assign(row, normalizePulledMoment(row))
  // A device computes a new vector for each of its moments whose embedding is stale.
  if (table === 'moment_embeddings' && !row.vector) row.status = 'stale'
  if (table === 'moments') delete row.importance
  return unreadable.length > 0 ? { row, unreadable } : { row }
}

/**
 * Keeps only the columns that were requested. Their names become part of SQL statements on this device, so the backend
 * must not be able to add others.
 */
function pickRequestedColumns(table: SyncedTable, remote: RemoteRow): LocalSyncRecord {
  const columns = COLUMNS_OF.get(table)?.filter((name) => name !== 'user_id' && Object.hasOwn(remote, name)) ?? []
  const row = Object.fromEntries(columns.map((name) => [name, remote[name]])) as LocalSyncRecord
  // Unencrypted values could have been changed on the backend. A day becomes a file name in the export, and a thread's
  // type is sent to AI models, so only accept valid ones.
  for (const day of [row.entry_date, row.date])
    if (day && !isValidDay(String(day))) throw new Error('Invalid pulled day')
  const isKnown = (type: unknown) => ThreadTypeEnum.safeParse(String(type).toUpperCase()).success
  return table === 'threads' && !isKnown(row.type) ? { ...row, type: null } : row
}

/** Whether a text is a valid date. Calculates in UTC, since a few time zones once skipped a day that others have. */
function isValidDay(text: string): boolean {
  const time = DAY_KEY_PATTERN.test(text) ? Date.parse(`${text}T00:00Z`) : Number.NaN
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}

/** Returns the value for a field that can't be decrypted. */
function getUnreadablePlaceholder(table: SyncedTable, field: string): string | null {
  if (table === 'entries' && field === 'content') return UNREADABLE_TEXT
  return NOT_NULL_COLUMNS.has(`${table}.${field}`) ? '' : null
}

function parsePulledSignificanceScore(text: string): number {
  const score = text.trim() ? Number(text) : Number.NaN
  if (!(score >= 0 && score <= 1)) throw new Error('Invalid pulled significance score')
  return score
}

/**
 * Gives a moment its significance both as a score and as a category. The first versions of the program wrote a number
 * (`importance`), later ones a category (`significance`), and the current one writes a score.
 */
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
