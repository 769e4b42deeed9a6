import { SYNCED_TABLES } from '../records/synced-tables.ts'

export const FULL_TEXT_INDEXES = ['moments_fts', 'chats_fts', 'chat_messages_fts'] as const

/**
 * Indexes that only make things quick, created after the migrations whenever they are missing; no version counts them.
 * Without them, reopening one entry of a ten-year journal scans every moment and relation several times over.
 */
export const SPEED_INDEXES: readonly string[] = [
  // Of earlier versions. Each index that holds a row makes its deletion slower.
  'drop index if exists speed_moments_id_date',
  'drop index if exists speed_moments_unenriched',
  'drop index if exists speed_relations_latest',
  'drop index if exists speed_relations_list',
  'create index if not exists speed_moments_entry on moments (entry_id)',
  'create index if not exists speed_moments_date on moments (date)',
  'create index if not exists speed_relations_moment on relations (moment_id)',
  'create index if not exists speed_relations_entry on relations (entry_id)',
  'create index if not exists speed_relations_thread on relations (thread_id)',
  // These hold all that a list reads, so that it never touches the rows: a day's length lies behind its whole text.
  `create index if not exists speed_entries_days on entries (entry_date, word_count, is_finished, id)
    where deleted_at is null`,
  `create index if not exists speed_moments_list on moments (date, id, name, significance_score, significance)
    where deleted_at is null`,
  // How a chapter stands lies behind its text and all that it was written from.
  `create index if not exists speed_syntheses_list
    on syntheses (period_kind, is_stale, period_key, id, updated_at, prompt_version) where deleted_at is null`,
  // Asked for all the time while days are analysed.
  `create index if not exists speed_entry_analysis_running on entry_analysis (entry_id)
    where status = 'running' and deleted_at is null`,
  `create index if not exists speed_entry_analysis_version on entry_analysis (version, entry_id)
    where status = 'done' and deleted_at is null`,
  // Each row holds three kilobytes of vector, which nobody reads who only looks for those of another model.
  `create index if not exists speed_moment_embeddings_model on moment_embeddings (model, dimensions)
    where deleted_at is null`,
  // Asked for after every save: what can be refined now, which is usually nothing, though years may still wait.
  `create index if not exists speed_moments_to_enrich on moments (discovery_status, linking_status, date, id)
    where deleted_at is null and enrichment_status = 'not_enriched'`,
  `create index if not exists speed_entry_attachments_unmatched on entry_attachments (entry_id)
    where deleted_at is null and analysis_status = 'not_analyzed'`,
  'create index if not exists speed_chat_messages_chat on chat_messages (chat_id, updated_at, id)',
  // What is said in reflections, by whom it matters not: a search goes through all of it without touching the texts.
  `create index if not exists speed_chat_messages_said on chat_messages (chat_id, updated_at, id)
    where deleted_at is null and message_kind = 'message' and role in ('user', 'assistant')`,
  // A push claims rows in the order of this index, and so it becomes the order of a conversation on the backend:
  // these columns, in this order, and no others.
  ...SYNCED_TABLES.map(
    (table) => `create index if not exists speed_${table}_unsynced on ${table} (sync_status, updated_at)`,
  ),
  // Each cycle of sync looks for deletions that are old enough to forget.
  ...SYNCED_TABLES.map(
    (table) =>
      `create index if not exists speed_${table}_deleted on ${table} (deleted_at) where deleted_at is not null`,
  ),
  // Left to itself, SQLite would merge the segments of an index in the middle of any write. Merged sixteen at a time, each
  // word is written again less often.
  ...FULL_TEXT_INDEXES.map(
    (index) => `insert into ${index} (${index}, rank)
      select * from (values ('automerge', 0), ('usermerge', 16), ('crisismerge', 500))
      where column1 not in (select k from ${index}_config)`,
  ),
]
