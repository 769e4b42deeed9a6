/** Decrypts a row from the backend, and converts it to a row of the local table. */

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
import { SYNCED_COLUMNS } from '#shared/sync-tables.ts'
import { encryptedFieldsOf } from './encrypted-fields.ts'
import { decryptField, type JournalOwner, type RemoteRow } from './field-encryption.ts'

/** Every value is encrypted as text. These functions convert the text if the local column has another type. */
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

/** Encrypted columns that can't be null. If their value can't be decrypted, they get an empty text. */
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
  assertValidDays(row)
  if (table === 'threads') clearUnknownThreadType(row)
  const unreadable = decryptFields(table, row, remote, owner)
  if (table === 'moments') {
    Object.assign(row, normalizePulledMomentRecord(row))
    delete row.importance
  }
  // A stale embedding makes this device compute a new vector for the moment.
  if (table === 'moment_embeddings' && !row.vector) row.status = 'stale'
  return unreadable.length > 0 ? { row, unreadable } : { row }
}

/**
 * Keeps only the columns that were requested. Their names become part of SQL statements on this device, so the backend
 * must not be able to add others.
 */
function pickRequestedColumns(table: SyncedTable, remote: RemoteRow): LocalSyncRecord {
  const requestedColumns = SYNCED_COLUMNS.get(table) ?? []
  const columns = requestedColumns.filter((name) => name !== 'user_id' && Object.hasOwn(remote, name))
  return Object.fromEntries(columns.map((name) => [name, remote[name]])) as LocalSyncRecord
}

/**
 * Dates aren't encrypted, so they could be changed on the backend. Only accept valid ones: the export uses them as file
 * names.
 */
function assertValidDays({ entry_date, date }: LocalSyncRecord) {
  for (const day of [entry_date, date]) if (day && !isValidDay(String(day))) throw new Error('Invalid pulled day')
}

/**
 * The type of a thread isn't encrypted, so it could be changed on the backend. Only accept known types: they are sent
 * to AI models.
 */
function clearUnknownThreadType(thread: LocalSyncRecord) {
  const isKnown = ThreadTypeEnum.safeParse(String(thread.type).toUpperCase()).success
  if (!isKnown) thread.type = null
}

/** Decrypts the encrypted values in `row`. Returns the fields that can't be decrypted. */
function decryptFields(table: SyncedTable, row: LocalSyncRecord, remote: RemoteRow, owner: JournalOwner): string[] {
  const unreadable: string[] = []
  for (const field of encryptedFieldsOf(table)) {
    if (row[field] === null) continue
    try {
      const text = decryptField(table, remote, field, owner)
      const parseValue = VALUE_PARSERS[table]?.[field] ?? String
      row[field] = parseValue(text)
    } catch {
      unreadable.push(field)
      row[field] = getUnreadablePlaceholder(table, field)
    }
  }
  return unreadable
}

/**
 * Returns whether a text is a valid date. Calculates in UTC, because some time zones have skipped a day in the past.
 */
function isValidDay(text: string): boolean {
  if (!DAY_KEY_PATTERN.test(text)) return false
  const date = new Date(`${text}T00:00Z`)
  if (Number.isNaN(date.getTime())) return false
  return date.toISOString().startsWith(text) // `Date` turns 30 February into 2 March
}

/** Returns the value that replaces a field that can't be decrypted. */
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
 * Returns the columns of a moment that earlier versions of the program stored in another way, or not at all. The values
 * have the form that the current version uses.
 */
function normalizePulledMomentRecord(moment: Record<string, unknown>) {
  const score = getSignificanceScore(moment)
  return {
    significance_score: score,
    significance: score === null ? null : significanceScoreToLegacySignificance(score),
    discovery_status: moment.discovery_status ?? 'done',
    linking_status: moment.linking_status ?? 'done',
  }
}

/**
 * Returns the significance of a moment as a score, or null if it hasn't been assessed yet. The first versions of the
 * program stored it as a number (`importance`), later ones as a category (`significance`), and the current one as a
 * score.
 */
function getSignificanceScore(moment: Record<string, unknown>): number | null {
  const { significance, significance_score, importance, enrichment_status } = moment
  const isNotAssessedYet = !significance && significance_score === null && enrichment_status === 'not_enriched'
  const category = isNotAssessedYet ? null : normalizeMomentSignificance(significance ?? importance)
  return normalizeMomentSignificanceScore(significance_score, category)
}
