/**
 * What only this device has to remember for sync, created like the speed indexes whenever it is missing. The triggers keep
 * it true whoever writes a day.
 */
export const SYNC_MEMORY: readonly string[] = [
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

  `create table if not exists unreadable_fields (
    table_name text not null, row_id text not null, field text not null, primary key (table_name, row_id, field)
  ) without rowid`,
]
