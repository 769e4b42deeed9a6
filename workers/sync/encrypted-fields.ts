import type { SyncedTable } from '#db/records/synced-tables.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'

/** Whatever a person wrote, and whatever was made from it. All other columns travel as they are. */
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

export const encryptedFieldsOf = (table: SyncedTable) => ENCRYPTED_FIELDS[table] ?? []

/** The worker doesn't start with a field that would never arrive. */
export const encryptedTables = Object.entries(ENCRYPTED_FIELDS).map(([name, fields]) => {
  const table = SYNC_TABLES.find((table) => table.name === name)
  if (!table) throw new Error(`Encrypted sync table is not registered: ${name}`)
  const columns = table.pullColumns.split(',')
  const missing = fields.find((field) => !columns.includes(field))
  if (missing) throw new Error(`Encrypted sync field is not selected: ${name}.${missing}`)
  return table
})
