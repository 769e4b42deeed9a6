-- Functions and tables that devices need for synchronisation, besides the tables of the journal.

-- Returns the version of the encryption format that this backend accepts. Devices check it before they push rows.
create function orvale_sync_format() returns integer language sql immutable as $$ select 2 $$;
revoke all on function orvale_sync_format from public, anon;
grant execute on function orvale_sync_format to authenticated;

-- Replaces encrypted fields of a row with the same text in the current encryption format. Changes nothing if the row
-- isn't as the device has read it. updated_at stays the same, because the text does. So other devices don't pull the
-- row again, and it can't replace a newer text that a device hasn't pushed yet.
create function orvale_migrate_ciphertext(
  p_table_name text,
  p_record_id text,
  p_expected_updated_at timestamptz,
  p_expected_fields jsonb,
  p_new_fields jsonb
) returns text language plpgsql security invoker as $$
declare
  encrypted_fields constant jsonb := '{
    "entries": ["content"],
    "entry_attachments": ["metadata"],
    "threads": ["name", "summary"],
    "moments": ["name", "summary", "description", "content", "significance", "significance_score", "emotion_tags", "importance"],
    "moment_embeddings": ["vector"],
    "relations": ["significance_score", "tags"],
    "quotes": ["content"],
    "monthly_syntheses": ["content", "citations"],
    "syntheses": ["content", "source_data", "citations"],
    "reflection_personas": ["name", "instructions"],
    "chats": ["name", "summary", "anchor_context"],
    "chat_messages": ["content", "citations", "work_log"]
  }';
  allowed_fields jsonb := encrypted_fields -> p_table_name;
  own_row text;
  found_row jsonb;
  assignments text;
begin
  if allowed_fields is null
    or jsonb_typeof(p_expected_fields) is distinct from 'object'
    or jsonb_typeof(p_new_fields) is distinct from 'object'
    or p_new_fields = '{}'
    or exists (
      select from jsonb_each_text(p_new_fields) as field
      where not allowed_fields ? field.key
        or not p_expected_fields ? field.key
        or field.value is null
        or field.value not like 'OV2:%'
    )
  then
    raise exception 'invalid ciphertext migration' using errcode = '22023';
  end if;

  own_row := format('id = $1::%s and user_id = auth.uid()',
    case p_table_name when 'monthly_syntheses' then 'text' else 'uuid' end);

  execute format('select to_jsonb(r) from %I as r where %s for update', p_table_name, own_row)
    into found_row using p_record_id;
  if found_row is null then
    return 'missing';
  end if;
  if (found_row ->> 'updated_at')::timestamptz is distinct from p_expected_updated_at
    or not found_row @> p_expected_fields
  then
    return 'conflict';
  end if;

  select string_agg(format('%I = $2 ->> %L', field, field), ', ')
    into assignments from jsonb_object_keys(p_new_fields) as field;
  perform set_config('orvale.keep_updated_at', 'on', true);
  execute format('update %I set %s where %s', p_table_name, assignments, own_row) using p_record_id, p_new_fields;
  perform set_config('orvale.keep_updated_at', '', true);
  return 'updated';
end $$;
revoke all on function orvale_migrate_ciphertext from public, anon;
grant execute on function orvale_migrate_ciphertext to authenticated;

-- The time of the last clean-up. Rows that were deleted before gc_epoch may have been removed permanently, so a device
-- that hasn't synchronised since then must pull everything again.
create table gc_metadata (
  id integer primary key check (id = 1),
  gc_epoch timestamptz not null,
  updated_at timestamptz not null default now()
);
alter table gc_metadata enable row level security;
create policy everyone_reads on gc_metadata for select to authenticated using (true);
grant select on gc_metadata to authenticated;

-- Permanently removes rows that were deleted before the retention time. The scheduler of the hosted project should call
-- it once a night. The tables are in such an order that rows are removed before the rows that they refer to. A row that
-- is still in use by another row stays until a later night.
create function orvale_collect_garbage(retention interval default '90 days') returns timestamptz language plpgsql as $$
declare
  epoch timestamptz := now() - retention;
  journal_table text;
  doomed_id text;
begin
  foreach journal_table in array array[
    'chat_messages', 'pinned_items', 'relations', 'quotes', 'moment_embeddings', 'thread_attachments',
    'moment_attachments', 'chats', 'moments', 'threads', 'entry_analysis', 'entry_attachments', 'settings',
    'reflection_personas', 'syntheses', 'monthly_syntheses', 'entries'
  ] loop
    -- updated_at too: a deletion that arrived late has not been seen by the other devices yet.
    for doomed_id in execute format('select id::text from %I where deleted_at < $1 and updated_at < $1', journal_table)
      using epoch
    loop
      begin
        execute format('delete from %I where id = $1::%s', journal_table,
          case journal_table when 'monthly_syntheses' then 'text' else 'uuid' end) using doomed_id;
      exception when foreign_key_violation then
        null;
      end;
    end loop;
  end loop;
  insert into gc_metadata values (1, epoch, now())
    on conflict (id) do update set gc_epoch = excluded.gc_epoch, updated_at = excluded.updated_at;
  return epoch;
end $$;
revoke all on function orvale_collect_garbage from public, anon, authenticated;
