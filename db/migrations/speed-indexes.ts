import { SYNCED_TABLES } from '../records/synced-tables.ts'

export const FULL_TEXT_INDEXES = ['moments_fts', 'chats_fts', 'chat_messages_fts'] as const

/**
 * Indexes that only make queries faster. They are created without a migration whenever they are missing. Without them,
 * reopening an entry in a journal of ten years would read all moments and relations several times.
 */
export const SPEED_INDEXES: readonly string[] = [
  // Remove indexes that earlier versions have created and that no query needs any more. Each index makes it slower to
  // delete rows.
  'drop index if exists speed_moments_id_date',
  'drop index if exists speed_moments_unenriched',
  'drop index if exists speed_relations_latest',
  'drop index if exists speed_relations_list',
  'create index if not exists speed_moments_entry on moments (entry_id)',
  'create index if not exists speed_moments_date on moments (date)',
  'create index if not exists speed_relations_moment on relations (moment_id)',
  'create index if not exists speed_relations_entry on relations (entry_id)',
  'create index if not exists speed_relations_thread on relations (thread_id)',
  // The lists of days and moments are read from these two indexes alone. Reading the rows would be slow: SQLite would
  // have to read past the whole text of an entry to get its `word_count`.
  `create index if not exists speed_entries_days on entries (entry_date, word_count, is_finished, id)
    where deleted_at is null`,
  `create index if not exists speed_moments_list on moments (date, id, name, significance_score, significance)
    where deleted_at is null`,
  // With this index, SQLite finds stale chapters without reading their long texts.
  `create index if not exists speed_syntheses_list
    on syntheses (period_kind, is_stale, period_key, id, updated_at, prompt_version) where deleted_at is null`,
  // These two indexes are for queries that the analysis repeats all the time.
  `create index if not exists speed_entry_analysis_running on entry_analysis (entry_id)
    where status = 'running' and deleted_at is null`,
  `create index if not exists speed_entry_analysis_version on entry_analysis (version, entry_id)
    where status = 'done' and deleted_at is null`,
  // With this index, SQLite finds vectors of an older model without reading the vectors, which have 3 kB each.
  `create index if not exists speed_moment_embeddings_model on moment_embeddings (model, dimensions)
    where deleted_at is null`,
  // After every save, the program checks whether the analysis can process any moments or images now. These two indexes
  // keep the check fast, even if years of moments still wait for an earlier step.
  `create index if not exists speed_moments_to_enrich on moments (discovery_status, linking_status, date, id)
    where deleted_at is null and enrichment_status = 'not_enriched'`,
  `create index if not exists speed_entry_attachments_unmatched on entry_attachments (entry_id)
    where deleted_at is null and analysis_status = 'not_analyzed'`,
  'create index if not exists speed_chat_messages_chat on chat_messages (chat_id, updated_at, id)',
  // Contains only the messages that a search in reflections can show, so the search never reads the texts of other
  // messages.
  `create index if not exists speed_chat_messages_said on chat_messages (chat_id, updated_at, id)
    where deleted_at is null and message_kind = 'message' and role in ('user', 'assistant')`,
  // Don't add columns to these indexes. Messages with the same `updated_at` must be pushed in the order in which they
  // were written, which is their order in the index. With another column, messages could change places in their
  // conversation.
  ...SYNCED_TABLES.map(
    (table) => `create index if not exists speed_${table}_unsynced on ${table} (sync_status, updated_at)`,
  ),
  // Each sync cycle looks for rows that were deleted so long ago that they can be removed.
  ...SYNCED_TABLES.map(
    (table) =>
      `create index if not exists speed_${table}_deleted on ${table} (deleted_at) where deleted_at is not null`,
  ),
  // By default, SQLite merges the segments of a full-text index during a write, which makes the write slow. These
  // settings switch that off. Instead, `main/db-ops/database-maintenance.ts` merges the segments between writes. It
  // merges at least 16 at a time, because each merge writes all words of these segments again.
  ...FULL_TEXT_INDEXES.map(
    (index) => `insert into ${index} (${index}, rank)
      select * from (values ('automerge', 0), ('usermerge', 16), ('crisismerge', 500))
      where column1 not in (select k from ${index}_config)`,
  ),
]
