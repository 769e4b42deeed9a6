import {
  createChangeLogTriggersSql,
  createEntryUpdateTriggersSql,
  dropChangeLogTriggersSql,
} from './change-log-triggers.ts'
import { type Migration, syncColumns } from './migration.ts'

/**
 * Migrations 1 to 14. They create entries, moments, threads, reflections, quotes and the change log. All these rows
 * still have a `user_id`.
 */
export const firstMigrations: Migration[] = [
  {
    version: 1,
    tag: '0000_init',
    statements: [
      `create table entries (
    id text primary key not null,
    user_id text not null,
    entry_date text not null,
    content text,
    is_finished integer not null default false,
    word_count integer,${syncColumns}
  )`,
      'create unique index entries_entry_date_unique on entries (entry_date)',
      `create table entry_analysis (
    id text primary key not null,
    entry_id text not null,
    user_id text not null,
    status text not null default 'idle',
    error text,
    extraction_result text,
    extraction_updated_at text,
    extraction_prompt_version integer,${syncColumns},
    foreign key (entry_id) references entries (id) on delete cascade
  )`,
      `create table moments (
    id text primary key not null,
    user_id text not null,
    entry_id text not null,
    name text,
    summary text,
    description text,
    type text,
    importance real default 0.2,
    date text not null,${syncColumns},
    foreign key (entry_id) references entries (id) on delete cascade
  )`,
      `create table pinned_items (
    id text primary key not null,
    user_id text not null,
    item_type text not null,
    moment_id text,
    thread_id text,
    entry_date text,
    position integer,${syncColumns},
    foreign key (moment_id) references moments (id) on delete cascade,
    foreign key (thread_id) references threads (id) on delete cascade
  )`,
      `create table relations (
    id text primary key not null,
    user_id text not null,
    moment_id text not null,
    thread_id text not null,
    entry_id text not null,${syncColumns},
    foreign key (moment_id) references moments (id) on delete cascade,
    foreign key (thread_id) references threads (id) on delete cascade,
    foreign key (entry_id) references entries (id) on delete cascade
  )`,
      `create table settings (
    id text primary key not null,
    user_id text not null,
    first_day_of_week text not null default 'sunday',
    spellchecker_languages text default '["en-US"]',
    summary_period text not null default 'this-week',
    top_threads_period text not null default 'this-week',
    display_name text,${syncColumns}
  )`,
      'create unique index settings_user_id_unique on settings (user_id)',
      `create table sync_state (
    table_name text primary key not null,
    last_remote_updated_at text,
    last_remote_id text,
    gc_epoch text
  )`,
      `create table threads (
    id text primary key not null,
    user_id text not null,
    name text,
    type text,
    summary text,
    summary_moment_count integer not null default 0,${syncColumns}
  )`,
    ],
  },
  {
    version: 2,
    tag: '0001_change_logs_infrastructure',
    statements: [
      `create table if not exists change_logs (
    id integer primary key autoincrement not null,
    table_name text not null,
    entity_id text,
    entry_id text,
    entry_date text,
    moment_id text,
    thread_id text,
    action text not null,
    created_at text not null default current_timestamp,
    processed_at text
  )`,
      'create index if not exists idx_change_logs_processed on change_logs (processed_at, id)',
      'create index if not exists idx_change_logs_table on change_logs (table_name, created_at)',
      ...dropChangeLogTriggersSql('entries'),
      ...createChangeLogTriggersSql({
        table: 'entries',
        copied: { entry_id: 'id', entry_date: 'entry_date' },
        watched: ['content', 'is_finished', 'entry_date', 'deleted_at'],
      }),
      ...dropChangeLogTriggersSql('entry_analysis'),
      ...createChangeLogTriggersSql({
        table: 'entry_analysis',
        copied: { entry_id: 'entry_id' },
        watched: ['entry_id', 'status', 'error', 'deleted_at'],
      }),
      // Only very old journals have the tables `logs` and `states`. Their triggers are removed, and not created again.
      ...dropChangeLogTriggersSql('logs'),
      ...dropChangeLogTriggersSql('moments'),
      ...createChangeLogTriggersSql({
        table: 'moments',
        copied: { entry_id: 'entry_id', moment_id: 'id' },
        watched: ['entry_id', 'name', 'summary', 'description', 'type', 'importance', 'date', 'deleted_at'],
      }),
      ...dropChangeLogTriggersSql('states'),
      ...dropChangeLogTriggersSql('threads'),
      ...createChangeLogTriggersSql({
        table: 'threads',
        copied: { thread_id: 'id' },
        watched: ['name', 'type', 'summary', 'deleted_at'],
      }),
      ...dropChangeLogTriggersSql('relations'),
      ...createChangeLogTriggersSql({
        table: 'relations',
        copied: { entry_id: 'entry_id', moment_id: 'moment_id', thread_id: 'thread_id' },
        watched: ['moment_id', 'thread_id', 'entry_id', 'deleted_at'],
      }),
      ...dropChangeLogTriggersSql('pinned_items'),
      ...createChangeLogTriggersSql({
        table: 'pinned_items',
        copied: { entry_date: 'entry_date', moment_id: 'moment_id', thread_id: 'thread_id' },
        watched: ['item_type', 'moment_id', 'thread_id', 'entry_date', 'position', 'deleted_at'],
      }),
      ...dropChangeLogTriggersSql('settings'),
      ...createChangeLogTriggersSql({
        table: 'settings',
        copied: {},
        watched: ['first_day_of_week', 'spellchecker_languages', 'summary_period', 'top_threads_period', 'deleted_at'],
      }),
    ],
  },
  {
    version: 3,
    tag: '0002_add_chats_and_chat_messages',
    statements: [
      `create table chat_messages (
    id text primary key not null,
    chat_id text not null,
    user_id text not null,
    role text not null,
    content text not null,
    model text,${syncColumns},
    foreign key (chat_id) references chats (id) on delete cascade
  )`,
      `create table chats (
    id text primary key not null,
    user_id text not null,
    name text,
    model text not null,${syncColumns}
  )`,
    ],
  },
  {
    version: 4,
    tag: '0003_skinny_jubilee',
    statements: ['alter table chats add summary text', 'alter table chats add summary_up_to_message_id text'],
  },
  {
    version: 5,
    tag: '0004_drop_extraction_cache',
    statements: [
      'alter table entry_analysis drop column extraction_result',
      'alter table entry_analysis drop column extraction_updated_at',
    ],
  },
  {
    version: 6,
    tag: '0005_entries_status_change_action',
    statements: [
      'drop trigger if exists trg_entries_change_logs_au',
      'drop trigger if exists trg_entries_change_logs_au_content',
      'drop trigger if exists trg_entries_change_logs_au_status',
      ...createEntryUpdateTriggersSql(),
    ],
  },
  {
    version: 7,
    tag: '0006_common_spirit',
    statements: [
      // Delete all analyses of an entry but one: keep a finished one if there is any, or else the latest.
      `update entry_analysis set
    deleted_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now'),
    updated_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now'),
    sync_status = 'dirty'
  where id in (
    select id from (
      select id, row_number() over (
        partition by entry_id order by status = 'done' desc, updated_at desc, id
      ) as place
      from entry_analysis where deleted_at is null
    ) where place > 1
  )`,
      'create unique index entry_analysis_entry_id_active_key on entry_analysis (entry_id) where deleted_at is null',
    ],
  },
  {
    version: 8,
    tag: '0007_abnormal_miracleman',
    statements: ['alter table chat_messages add citations text'],
  },
  {
    version: 9,
    tag: '0008_open_hercules',
    statements: ['alter table entry_analysis drop column extraction_prompt_version'],
  },
  {
    version: 10,
    tag: '0009_optimal_dagger',
    statements: ['alter table pinned_items add chat_id text references chats (id) on delete cascade'],
  },
  {
    version: 11,
    tag: '0010_chunky_nicolaos',
    statements: [
      "alter table chat_messages add message_kind text not null default 'message'",
      "alter table chats add kind text not null default 'reflection'",
      'alter table chats add entry_id text references entries (id) on delete cascade',
      "alter table chats add created_at text not null default ''",
      'alter table chats add anchor_context text',
      'create index chats_kind_entry_created_idx on chats (kind, entry_id, created_at)',
    ],
  },
  {
    version: 12,
    tag: '0011_rare_lady_mastermind',
    statements: [
      `create table quotes (
    id text primary key not null,
    user_id text not null,
    moment_id text not null,
    content text not null,${syncColumns},
    foreign key (moment_id) references moments (id) on delete cascade
  )`,
      'create index quotes_moment_id_idx on quotes (moment_id)',
    ],
  },
  {
    version: 13,
    tag: '0012_quotes_change_logs',
    statements: createChangeLogTriggersSql({
      table: 'quotes',
      copied: { moment_id: 'moment_id' },
      watched: ['moment_id', 'content', 'deleted_at'],
    }),
  },
  {
    version: 14,
    tag: '0013_empty_darwin',
    statements: [
      `create table monthly_syntheses (
    id text primary key not null,
    user_id text not null,
    month_key text not null,
    content text not null,
    citations text,
    is_stale integer not null default false,
    source_fingerprint text not null,
    prompt_version integer not null,
    model text not null,
    generated_at text not null,${syncColumns}
  )`,
      `create unique index monthly_syntheses_user_month_active_key on monthly_syntheses (user_id, month_key)
    where deleted_at is null`,
      'create index monthly_syntheses_user_month_idx on monthly_syntheses (user_id, month_key)',
    ],
  },
]
