/**
 * What only this device has to remember for sync, created like the speed indexes whenever it is missing. The triggers keep
 * it true whoever writes a day.
 */
export const SYNC_STATE_TABLES: readonly string[] = [
  // Of each day that the backend does not have as it stands here.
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

  // Moments that threads have gained here since their profiles were written. The rows' own times don't tell, since each
  // push gives them new ones.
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

  // What another device is at, by the ids of days and threads, until it has had its time. Gone with each start.
  `create temp table if not exists left_to_others (id text primary key not null, until integer not null) without rowid`,

  `create table if not exists unreadable_fields (
    table_name text not null, row_id text not null, field text not null, primary key (table_name, row_id, field)
  ) without rowid`,
]
