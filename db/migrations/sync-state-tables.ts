/**
 * Tables in which this device stores what it has to remember for sync. They are created without a migration whenever
 * they are missing. Triggers fill most of them, so the code that changes entries and relations doesn't have to do it.
 */
export const SYNC_STATE_TABLES: readonly string[] = [
  // Contains each day with changes that aren't on the backend yet.
  `create table if not exists unsynced_days (
    entry_id text primary key not null references entries (id) on delete cascade on update cascade,
    common_text text,
    pushed_text text
  )`,
  `create trigger if not exists trg_unsynced_days_begin before update on entries
    when old.sync_status = 'synced' and new.sync_status <> 'synced'
    begin
      insert or replace into unsynced_days (entry_id, common_text)
      values (old.id, case when old.deleted_at is null then old.content end);
    end`,
  `create trigger if not exists trg_unsynced_days_end after update on entries
    when new.sync_status = 'synced' and old.sync_status <> 'synced'
    begin delete from unsynced_days where entry_id = new.id; end`,

  `create table if not exists joined_days (
    entry_id text primary key not null references entries (id) on delete cascade on update cascade
  )`,

  // Contains the moments that were linked to a thread after the thread's profile was written. The `updated_at` of the
  // rows doesn't show which came first, because each push changes it.
  `create table if not exists gained_relations (
    relation_id text primary key not null references relations (id) on delete cascade on update cascade,
    thread_id text not null
  )`,
  'create index if not exists gained_relations_thread on gained_relations (thread_id)',
  `create trigger if not exists trg_gained_relations_begin after insert on relations
    when new.sync_status <> 'synced'
    begin insert into gained_relations values (new.id, new.thread_id); end`,
  `create trigger if not exists trg_gained_relations_end after update of summary on threads
    when new.sync_status <> 'synced'
    begin delete from gained_relations where thread_id = new.id; end`,

  // Contains the days and threads whose analysis is left to another device until the time in `until`. The table is
  // temporary, so it is empty after each start.
  `create temp table if not exists left_to_others (id text primary key not null, until integer not null) without rowid`,

  `create table if not exists unreadable_fields (
    table_name text not null, row_id text not null, field text not null, primary key (table_name, row_id, field)
  ) without rowid`,
]
