import type { SyncedTable } from '#db/records/synced-tables.ts'
import { SYNC_TABLES, SYNCED_COLUMNS } from '#shared/sync-tables.ts'

/** The fields that are encrypted: everything that the user has written, and everything that was derived from it. */
export const ENCRYPTED_FIELDS: Readonly<Partial<Record<SyncedTable, readonly string[]>>> = {
  entries: ['content'],
  entry_attachments: ['metadata'],
  threads: ['name', 'summary'],
  moments: [
    'name',
    'summary',
    'description',
    'content',
    'significance',
    'significance_score',
    'emotion_tags',
    'importance',
  ],
  moment_embeddings: ['vector'],
  relations: ['significance_score', 'tags'],
  quotes: ['content'],
  monthly_syntheses: ['content', 'citations'],
  syntheses: ['content', 'source_data', 'citations'],
  reflection_personas: ['name', 'instructions'],
  chats: ['name', 'summary', 'anchor_context'],
  chat_messages: ['content', 'citations', 'work_log'],
}

/**
 * The fields that aren't encrypted, besides ids and times. They contain dates, categories and statuses, but only one
 * text that the user has written: `display_name`.
 */
const UNENCRYPTED_FIELDS: Readonly<Partial<Record<SyncedTable, readonly string[]>>> = {
  entries: ['entry_date', 'is_finished', 'word_count'],
  entry_attachments: ['attachment_type', 'storage_key', 'encryption_version', 'analysis_status', 'analysis_revision'],
  entry_analysis: ['status', 'error', 'version'],
  threads: ['type'],
  moments: [
    'date',
    'discovery_status',
    'linking_status',
    'enrichment_status',
    'enrichment_scope',
    'enrichment_revision',
  ],
  moment_embeddings: ['model', 'dimensions', 'status'],
  monthly_syntheses: ['month_key', 'is_stale', 'prompt_version', 'model', 'generated_at'],
  syntheses: [
    'period_kind',
    'period_key',
    'coverage_start',
    'coverage_end',
    'is_stale',
    'prompt_version',
    'model',
    'generated_at',
  ],
  chats: ['model', 'kind', 'journal_memory_enabled', 'created_at'],
  pinned_items: ['item_type', 'entry_date', 'position'],
  settings: ['first_day_of_week', 'spellchecker_languages', 'display_name'],
  chat_messages: ['role', 'message_kind', 'model'],
}
const IDS_AND_TIMES = /^(id|[a-z_]+_id|updated_at|deleted_at)$/

export const encryptedFieldsOf = (table: SyncedTable) => ENCRYPTED_FIELDS[table] ?? []

/** The tables with encrypted fields. The worker doesn't start if such a field isn't among the synced columns. */
export const encryptedTables = Object.entries(ENCRYPTED_FIELDS).map(([name, fields]) => {
  const table = SYNC_TABLES.find((table) => table.name === name)
  if (!table) throw new Error(`Encrypted sync table is not registered: ${name}`)
  const missingField = fields.find((field) => !SYNCED_COLUMNS.get(table.name)?.includes(field))
  if (missingField) throw new Error(`Encrypted sync field is not selected: ${name}.${missingField}`)
  return table
})

// The worker doesn't start if a column is neither in `ENCRYPTED_FIELDS` nor in `UNENCRYPTED_FIELDS`. Otherwise, a new
// column would be sent unencrypted.
for (const [table, columns] of SYNCED_COLUMNS) {
  const listedFields = [...encryptedFieldsOf(table), ...(UNENCRYPTED_FIELDS[table] ?? [])]
  const unlistedField = columns.find((column) => !IDS_AND_TIMES.test(column) && !listedFields.includes(column))
  if (unlistedField) throw new Error(`Sync field is neither encrypted nor clear: ${table}.${unlistedField}`)
}
