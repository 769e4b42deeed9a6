import { createChangeLogUpdateTriggerSql } from './change-log-triggers.ts'
import { createFullTextIndex } from './full-text.ts'
import { type Migration, syncColumns } from './migration.ts'

/** Migrations 15 to 37. Since version 15, a database belongs to only one user, so its rows have no `user_id`. */
export const laterMigrations: Migration[] = [
  {
    version: 15,
    tag: '0014_post_v017_schema',
    statements: [
      `create table moment_embeddings (
    id text primary key not null,
    moment_id text not null,
    model text not null,
    dimensions integer not null,
    status text not null default 'stale',
    vector blob,${syncColumns},
    foreign key (moment_id) references moments (id) on delete cascade,
    constraint moment_embeddings_status_check check (status in ('stale', 'ready')),
    constraint moment_embeddings_vector_state_check check (
      (status = 'ready' and vector is not null) or (status = 'stale' and vector is null)
    )
  )`,
      `create unique index moment_embeddings_moment_id_active_key on moment_embeddings (moment_id)
    where deleted_at is null`,
      'create index moment_embeddings_moment_id_idx on moment_embeddings (moment_id)',
      'create index moment_embeddings_status_idx on moment_embeddings (status)',
      'create index moment_embeddings_updated_at_id_idx on moment_embeddings (updated_at, id)',
      `create table syntheses (
    id text primary key not null,
    period_kind text not null,
    period_key text not null,
    content text not null,
    source_data text,
    citations text,
    coverage_start text,
    coverage_end text,
    is_stale integer not null default false,
    prompt_version integer not null,
    model text not null,
    generated_at text not null,${syncColumns}
  )`,
      `create unique index syntheses_period_active_key on syntheses (period_kind, period_key)
    where deleted_at is null`,
      'create index syntheses_period_idx on syntheses (period_kind, period_key)',
      // Drop the indexes first, because SQLite can't drop a column that an index uses.
      'drop index monthly_syntheses_user_month_active_key',
      'drop index monthly_syntheses_user_month_idx',
      'create unique index monthly_syntheses_month_active_key on monthly_syntheses (month_key) where deleted_at is null',
      'create index monthly_syntheses_month_idx on monthly_syntheses (month_key)',
      'alter table monthly_syntheses drop column user_id',
      'alter table monthly_syntheses drop column source_fingerprint',
      'drop index settings_user_id_unique',
      "alter table settings add local_scope text not null default 'settings'",
      'create unique index settings_local_scope_unique on settings (local_scope)',
      'alter table settings drop column user_id',
      'alter table moments add content text',
      'alter table moments add significance text',
      'alter table moments drop column user_id',
      'alter table chat_messages drop column user_id',
      'alter table chats drop column user_id',
      'alter table entries drop column user_id',
      'alter table entry_analysis drop column user_id',
      'alter table pinned_items drop column user_id',
      'alter table quotes drop column user_id',
      'alter table relations drop column user_id',
      'alter table threads drop column user_id',
    ],
  },
  { version: 16, tag: '0015_moment_fts', statements: createFullTextIndex('moments', ['name', 'summary', 'content']) },
  {
    version: 17,
    tag: '0016_little_roland_deschain',
    statements: ['create table local_backfills (id text primary key not null, completed_at text not null)'],
  },
  {
    version: 18,
    tag: '0017_glamorous_ego',
    statements: ['alter table entry_analysis add version integer not null default 1'],
  },
  {
    version: 19,
    tag: '0018_stormy_arclight',
    statements: [
      'drop table if exists system_prompts',
      'drop trigger trg_settings_change_logs_au',
      'alter table settings drop column summary_period',
      'alter table settings drop column top_threads_period',
      createChangeLogUpdateTriggerSql({
        table: 'settings',
        copied: {},
        watched: ['first_day_of_week', 'spellchecker_languages', 'deleted_at'],
      }),
    ],
  },
  { version: 20, tag: '0019_deep_abomination', statements: ['alter table chat_messages add work_log text'] },
  {
    version: 21,
    tag: '0020_lush_strong_guy',
    statements: [
      `create table synthesis_attention_state (
    period_kind text not null,
    period_key text not null,
    seen_at text not null,
    primary key (period_kind, period_key)
  )`,
    ],
  },
  {
    version: 22,
    tag: '0021_classy_masked_marvel',
    statements: [
      `create table reflection_attention_state (
    reflection_id text primary key not null,
    assistant_message_id text not null,
    created_at text not null,
    foreign key (reflection_id) references chats (id) on delete cascade,
    foreign key (assistant_message_id) references chat_messages (id) on delete cascade
  )`,
    ],
  },
  {
    version: 23,
    tag: '0022_reflection_fts',
    statements: [...createFullTextIndex('chats', ['name']), ...createFullTextIndex('chat_messages', ['content'])],
  },
  {
    version: 24,
    tag: '0023_equal_true_believers',
    statements: ['create index chats_entry_created_idx on chats (entry_id, created_at)'],
  },
  {
    version: 25,
    tag: '0024_graceful_mesmero',
    statements: [
      `create table entry_attachments (
    id text primary key not null,
    entry_id text not null,
    attachment_type text not null,
    storage_key text not null,
    metadata text not null,
    encryption_version integer not null default 1,${syncColumns},
    foreign key (entry_id) references entries (id) on delete cascade
  )`,
      'create index entry_attachments_entry_id_idx on entry_attachments (entry_id)',
      'create unique index entry_attachments_storage_key_key on entry_attachments (storage_key)',
      'create index entry_attachments_updated_at_id_idx on entry_attachments (updated_at, id)',
    ],
  },
  { version: 26, tag: '0025_flippant_cyclops', statements: ['drop table synthesis_attention_state'] },
  {
    version: 27,
    tag: '0026_swift_wild_child',
    statements: [...createImageLinkTable('moment'), ...createImageLinkTable('thread')],
  },
  {
    version: 28,
    tag: '0027_tan_ink',
    statements: [
      'create index relations_thread_active_idx on relations (thread_id, moment_id) where deleted_at is null',
    ],
  },
  {
    version: 29,
    tag: '0028_big_thunderbolt',
    statements: [
      `create table reflection_personas (
    id text primary key not null,
    name text not null,
    instructions text not null,
    avatar_config text not null,${syncColumns}
  )`,
      'create index reflection_personas_updated_at_id_idx on reflection_personas (updated_at, id)',
      "alter table chats add persona_id text not null default 'builtin:default'",
      'create index chats_persona_id_idx on chats (persona_id)',
    ],
  },
  {
    version: 30,
    tag: '0029_yummy_phantom_reporter',
    statements: ['alter table reflection_personas drop column avatar_config'],
  },
  {
    version: 31,
    tag: '0030_amazing_swordsman',
    statements: [
      `create table reflection_rewind_state (
    reflection_id text primary key not null,
    message_id text not null,
    original_content text not null,
    message_kind text not null,
    draft text not null,
    previous_draft text not null,
    tail_snapshot text not null,
    foreign key (reflection_id) references chats (id) on delete cascade,
    foreign key (message_id) references chat_messages (id) on delete cascade
  )`,
    ],
  },
  {
    version: 32,
    tag: '0031_chunky_starbolt',
    statements: ['alter table chats add journal_memory_enabled integer not null default true'],
  },
  {
    version: 33,
    tag: '0032_puzzling_molecule_man',
    statements: [
      "alter table entry_attachments add analysis_status text not null default 'not_analyzed'",
      'alter table entry_attachments add analysis_revision integer not null default 0',
      'alter table moments add significance_score real',
      "alter table moments add enrichment_status text not null default 'not_enriched'",
      "alter table moments add enrichment_scope text not null default 'all'",
      'alter table moments add enrichment_revision integer not null default 0',
    ],
  },
  {
    version: 34,
    tag: '0033_jittery_living_tribunal',
    statements: [
      `create table analysis_checkpoints (
    entry_id text primary key not null,
    attempt_id text not null,
    entry_revision text not null,
    moment_ids text not null,
    ready_at integer not null,
    discovery_done integer not null default false,
    foreign key (entry_id) references entries (id) on delete cascade,
    foreign key (attempt_id) references entry_analysis (id) on delete cascade
  )`,
    ],
  },
  {
    version: 35,
    tag: '0034_funny_vector',
    statements: [
      // Existing moments count as completely analysed. `main/opening/backfills.ts` corrects this where the analysis was
      // interrupted.
      "alter table moments add discovery_status text not null default 'done'",
      "alter table moments add linking_status text not null default 'done'",
    ],
  },
  {
    version: 36,
    tag: '0035_giant_adam_warlock',
    statements: ['alter table relations add significance_score real', 'alter table relations add tags text'],
  },
  { version: 37, tag: '0036_round_komodo', statements: ['alter table moments add emotion_tags text'] },
]

/** Returns the statements that create a table which links images to moments or to threads. */
function createImageLinkTable(owner: 'moment' | 'thread') {
  const table = `${owner}_attachments`
  return [
    `create table ${table} (
    id text primary key not null,
    ${owner}_id text not null,
    attachment_id text not null,${syncColumns},
    foreign key (${owner}_id) references ${owner}s (id) on delete cascade,
    foreign key (attachment_id) references entry_attachments (id) on delete cascade
  )`,
    `create unique index ${table}_active_pair_key on ${table} (${owner}_id, attachment_id) where deleted_at is null`,
    `create index ${table}_${owner}_id_idx on ${table} (${owner}_id)`,
    `create index ${table}_attachment_id_idx on ${table} (attachment_id)`,
    `create index ${table}_updated_at_id_idx on ${table} (updated_at, id)`,
  ]
}
