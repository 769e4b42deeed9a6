-- Prevents conflicts when several devices write at the same time.

-- Sets updated_at. Devices only pull rows with a later updated_at than the last row that they have pulled, and they
-- store this time in milliseconds. So each write to a user's table gets a time at least one millisecond after the
-- latest one, even if the server's clock was set back.
create or replace function orvale_stamp() returns trigger language plpgsql as $$
declare
  latest timestamptz;
begin
  if current_setting('orvale.keep_updated_at', true) = 'on' then
    return new;
  end if;
  perform pg_advisory_xact_lock(hashtextextended(new.user_id::text, 11));
  execute format('select max(updated_at) from %I.%I where user_id = $1', tg_table_schema, tg_table_name)
    into latest using new.user_id;
  new.updated_at := greatest(clock_timestamp(), latest + interval '1 millisecond');
  return new;
end $$;

-- Two devices can create the same thing with different ids, such as the pin of a thread. These indexes accept only the
-- first row. The other device then finds that row, and gives its own row the same id.
create unique index on moment_attachments (moment_id, attachment_id) where deleted_at is null;
create unique index on thread_attachments (thread_id, attachment_id) where deleted_at is null;
create unique index on moment_embeddings (moment_id) where deleted_at is null;
create unique index on monthly_syntheses (user_id, month_key) where deleted_at is null;
create unique index on syntheses (user_id, period_kind, period_key) where deleted_at is null;
create unique index on settings (user_id) where deleted_at is null;
create unique index on pinned_items (moment_id) where deleted_at is null;
create unique index on pinned_items (thread_id) where deleted_at is null;
create unique index on pinned_items (chat_id) where deleted_at is null;
create unique index on pinned_items (user_id, entry_date) where deleted_at is null;
