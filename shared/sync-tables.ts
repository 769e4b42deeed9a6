import type { SyncedTable } from '#db/records/synced-tables.ts'

export interface SyncTableConfig {
  /** The name of the table, both on the backend and in the local database. */
  name: SyncedTable
  /** The tables that must be pulled before this one. They come earlier in the list. */
  dependencies: SyncedTable[]
  pullColumns: string
}

/** The synced tables, in the order in which they are pulled and pushed. */
const TABLES: Record<SyncedTable, Omit<SyncTableConfig, 'name'>> = {
  entries: {
    dependencies: [],
    pullColumns: 'id,user_id,entry_date,content,is_finished,word_count,updated_at,deleted_at',
  },
  entry_attachments: {
    dependencies: ['entries'],
    pullColumns:
      'id,entry_id,user_id,attachment_type,storage_key,metadata,encryption_version,analysis_status,analysis_revision,updated_at,deleted_at',
  },
  entry_analysis: {
    dependencies: ['entries'],
    pullColumns: 'id,entry_id,user_id,status,error,version,updated_at,deleted_at',
  },
  threads: { dependencies: [], pullColumns: 'id,user_id,name,type,summary,updated_at,deleted_at' },
  moments: {
    dependencies: ['entries'],
    pullColumns:
      'id,user_id,entry_id,name,summary,description,content,significance,significance_score,emotion_tags,discovery_status,linking_status,enrichment_status,enrichment_scope,enrichment_revision,importance,date,updated_at,deleted_at',
  },
  moment_attachments: {
    dependencies: ['moments', 'entry_attachments'],
    pullColumns: 'id,user_id,moment_id,attachment_id,updated_at,deleted_at',
  },
  thread_attachments: {
    dependencies: ['threads', 'entry_attachments'],
    pullColumns: 'id,user_id,thread_id,attachment_id,updated_at,deleted_at',
  },
  moment_embeddings: {
    dependencies: ['moments'],
    pullColumns: 'id,user_id,moment_id,model,dimensions,status,vector,updated_at,deleted_at',
  },
  quotes: { dependencies: ['moments'], pullColumns: 'id,user_id,moment_id,content,updated_at,deleted_at' },
  relations: {
    dependencies: ['entries', 'moments', 'threads'],
    pullColumns: 'id,user_id,moment_id,thread_id,entry_id,significance_score,tags,updated_at,deleted_at',
  },
  monthly_syntheses: {
    dependencies: ['entry_analysis', 'threads', 'moments', 'quotes', 'relations'],
    pullColumns:
      'id,user_id,month_key,content,citations,is_stale,prompt_version,model,generated_at,updated_at,deleted_at',
  },
  syntheses: {
    dependencies: ['entry_analysis', 'threads', 'moments', 'relations'],
    pullColumns:
      'id,user_id,period_kind,period_key,content,source_data,citations,coverage_start,coverage_end,is_stale,prompt_version,model,generated_at,updated_at,deleted_at',
  },
  reflection_personas: { dependencies: [], pullColumns: 'id,user_id,name,instructions,updated_at,deleted_at' },
  chats: {
    dependencies: ['entries', 'reflection_personas'],
    pullColumns:
      'id,user_id,name,model,kind,persona_id,journal_memory_enabled,entry_id,created_at,anchor_context,summary,summary_up_to_message_id,updated_at,deleted_at',
  },
  pinned_items: {
    dependencies: ['moments', 'threads', 'chats'],
    pullColumns: 'id,user_id,item_type,moment_id,thread_id,chat_id,entry_date,position,updated_at,deleted_at',
  },
  settings: {
    dependencies: [],
    pullColumns: 'id,user_id,first_day_of_week,spellchecker_languages,display_name,updated_at,deleted_at',
  },
  chat_messages: {
    dependencies: ['chats'],
    pullColumns: 'id,chat_id,user_id,role,message_kind,content,citations,work_log,model,updated_at,deleted_at',
  },
}

export const SYNC_TABLES: readonly SyncTableConfig[] = Object.entries(TABLES).map(([name, table]) => ({
  name: name as SyncedTable,
  ...table,
}))

/** The columns of each table that are sent to the backend and pulled from it. */
export const SYNCED_COLUMNS: ReadonlyMap<SyncedTable, readonly string[]> = new Map(
  SYNC_TABLES.map(({ name, pullColumns }) => [name, pullColumns.split(',')]),
)

/**
 * The columns that identify a row, in addition to its id. Two rows of a table can't have the same values in all of
 * these columns.
 */
export const NATURAL_KEYS: {
  [Table in SyncedTable]?: {
    columns: string[]
    /**
     * Whether the values in these columns must also be unique among deleted rows. If a deleted row has the same values,
     * the program restores it instead of creating a second row.
     */
    includesDeletedRows?: true
  }
} = {
  entries: { columns: ['entry_date'], includesDeletedRows: true },
  settings: { columns: [], includesDeletedRows: true },
  entry_analysis: { columns: ['entry_id'] },
  moment_embeddings: { columns: ['moment_id'] },
  moment_attachments: { columns: ['moment_id', 'attachment_id'] },
  thread_attachments: { columns: ['thread_id', 'attachment_id'] },
  syntheses: { columns: ['period_kind', 'period_key'] },
  monthly_syntheses: { columns: ['month_key'] },
  pinned_items: { columns: ['item_type', 'moment_id', 'thread_id', 'chat_id', 'entry_date'] },
}
