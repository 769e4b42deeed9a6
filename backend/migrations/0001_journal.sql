-- The tables of the journal, which is synchronised between the user's devices. Everything that the user has written is
-- encrypted ("OV2:…"), but ids, dates, statuses and timestamps aren't. Devices never delete a row. They set its
-- deleted_at instead, so that the other devices are notified of the deletion.

-- Foreign keys include user_id, so that no row can refer to a row of another user.

create table entries (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  entry_date date not null,
  content text,
  is_finished boolean not null default false,
  word_count integer,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  unique (user_id, entry_date)
);

create table entry_attachments (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  entry_id uuid not null,
  attachment_type text not null,
  storage_key text not null,
  metadata text not null,
  encryption_version integer not null default 1,
  analysis_status text not null default 'not_analyzed',
  analysis_revision integer not null default 0,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, entry_id) references entries (user_id, id)
);

create table entry_analysis (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  entry_id uuid not null,
  status text not null default 'idle',
  error text,
  version integer not null default 1,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, entry_id) references entries (user_id, id)
);
create unique index entry_analysis_live on entry_analysis (entry_id) where deleted_at is null;

create table threads (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  name text,
  type text,
  summary text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id)
);

create table moments (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  entry_id uuid not null,
  name text,
  summary text,
  description text,
  content text,
  significance text,
  significance_score text,
  emotion_tags text,
  discovery_status text not null default 'done',
  linking_status text not null default 'done',
  enrichment_status text not null default 'not_enriched',
  enrichment_scope text not null default 'all',
  enrichment_revision integer not null default 0,
  importance text,
  date date not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, entry_id) references entries (user_id, id)
);

create table moment_attachments (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  moment_id uuid not null,
  attachment_id uuid not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, moment_id) references moments (user_id, id),
  foreign key (user_id, attachment_id) references entry_attachments (user_id, id)
);

create table thread_attachments (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  thread_id uuid not null,
  attachment_id uuid not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, thread_id) references threads (user_id, id),
  foreign key (user_id, attachment_id) references entry_attachments (user_id, id)
);

create table moment_embeddings (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  moment_id uuid not null,
  model text not null,
  dimensions integer not null,
  status text not null default 'stale',
  vector text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, moment_id) references moments (user_id, id)
);

create table quotes (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  moment_id uuid not null,
  content text not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, moment_id) references moments (user_id, id)
);

create table relations (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  moment_id uuid not null,
  thread_id uuid not null,
  entry_id uuid not null,
  significance_score text,
  tags text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, moment_id) references moments (user_id, id),
  foreign key (user_id, thread_id) references threads (user_id, id),
  foreign key (user_id, entry_id) references entries (user_id, id)
);

-- The ids of this table are texts, because earlier versions created them. With collate "C", they have the same order
-- here as on the devices.
create table monthly_syntheses (
  id text collate "C" primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  month_key text not null,
  content text not null,
  citations text,
  is_stale boolean not null default false,
  prompt_version integer not null,
  model text not null,
  generated_at text not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id)
);

create table syntheses (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  period_kind text not null,
  period_key text not null,
  content text not null,
  source_data text,
  citations text,
  coverage_start date,
  coverage_end date,
  is_stale boolean not null default false,
  prompt_version integer not null,
  model text not null,
  generated_at text not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id)
);

create table reflection_personas (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  name text not null,
  instructions text not null,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id)
);

create table chats (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  name text,
  model text not null,
  kind text not null default 'reflection',
  persona_id text not null default 'builtin:default',
  journal_memory_enabled boolean not null default true,
  entry_id uuid,
  created_at text not null default '',
  anchor_context text,
  summary text,
  summary_up_to_message_id text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, entry_id) references entries (user_id, id)
);

create table pinned_items (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  item_type text not null,
  moment_id uuid,
  thread_id uuid,
  chat_id uuid,
  entry_date date,
  position integer,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, moment_id) references moments (user_id, id),
  foreign key (user_id, thread_id) references threads (user_id, id),
  foreign key (user_id, chat_id) references chats (user_id, id)
);

create table settings (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  first_day_of_week text not null default 'sunday',
  spellchecker_languages text default '["en-US"]',
  display_name text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id)
);

create table chat_messages (
  id uuid primary key,
  user_id uuid not null default auth.uid() references auth.users on delete cascade,
  chat_id uuid not null,
  role text not null,
  message_kind text not null default 'message',
  content text not null,
  citations text,
  work_log text,
  model text,
  updated_at timestamptz not null default now(),
  deleted_at timestamptz,
  unique (user_id, id),
  foreign key (user_id, chat_id) references chats (user_id, id)
);

-- Indexes for the foreign keys. Without them, deleting a row would read all rows of its user in each table that refers
-- to it.
create index on entry_attachments (user_id, entry_id);
create index on entry_analysis (user_id, entry_id);
create index on moments (user_id, entry_id);
create index on moment_attachments (user_id, moment_id);
create index on moment_attachments (user_id, attachment_id);
create index on thread_attachments (user_id, thread_id);
create index on thread_attachments (user_id, attachment_id);
create index on moment_embeddings (user_id, moment_id);
create index on quotes (user_id, moment_id);
create index on relations (user_id, moment_id);
create index on relations (user_id, thread_id);
create index on relations (user_id, entry_id);
create index on chats (user_id, entry_id);
create index on pinned_items (user_id, moment_id);
create index on pinned_items (user_id, thread_id);
create index on pinned_items (user_id, chat_id);
create index on chat_messages (user_id, chat_id);

-- Sets updated_at to the server's time. Devices only pull rows with a later updated_at than the last row that they have
-- pulled. So the writes of a user must wait for each other: a slow write could otherwise get an earlier time than rows
-- that have already been pulled, and no device would ever pull it.
create function orvale_stamp() returns trigger language plpgsql as $$
begin
  if current_setting('orvale.keep_updated_at', true) = 'on' then
    return new;
  end if;
  perform pg_advisory_xact_lock(hashtextextended(new.user_id::text, 11));
  new.updated_at := clock_timestamp();
  return new;
end $$;

do $$
declare
  journal_table text;
begin
  foreach journal_table in array array[
    'entries', 'entry_attachments', 'entry_analysis', 'threads', 'moments', 'moment_attachments', 'thread_attachments',
    'moment_embeddings', 'quotes', 'relations', 'monthly_syntheses', 'syntheses', 'reflection_personas', 'chats',
    'pinned_items', 'settings', 'chat_messages'
  ] loop
    execute format('create trigger stamp before insert or update on %I
      for each row execute function orvale_stamp()', journal_table);
    execute format('create index on %I (user_id, updated_at, id)', journal_table);

    execute format('alter table %I enable row level security', journal_table);
    execute format('create policy own_rows_read on %I for select to authenticated
      using (user_id = (select auth.uid()))', journal_table);
    execute format('create policy own_rows_insert on %I for insert to authenticated
      with check (user_id = (select auth.uid()))', journal_table);
    execute format('create policy own_rows_update on %I for update to authenticated
      using (user_id = (select auth.uid())) with check (user_id = (select auth.uid()))', journal_table);
    execute format('grant select, insert, update on %I to authenticated', journal_table);
  end loop;
end $$;
