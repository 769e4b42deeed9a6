/**
 * Creates triggers that add a row to `change_logs` for each change in a table. The page reads these rows to refresh
 * what it shows. Triggers belong to the transaction of the change, so a change that is rolled back isn't logged.
 * Changes of columns that aren't watched, such as `updated_at` and `sync_status`, aren't logged either.
 */

interface WatchedTable {
  table: string
  /**
   * For each column of `change_logs`, the column of `table` from which its value is copied. `entity_id` isn't listed,
   * because it always gets the row's id.
   */
  copied: Record<string, string>
  /** An update is logged if the value of at least one of these columns has changed. */
  watched: string[]
}

type Action = 'upsert' | 'status_change' | 'delete'

function insertIntoChangeLog({ table, copied }: WatchedTable, row: 'new' | 'old', action: Action) {
  const columns = ['table_name', 'entity_id', ...Object.keys(copied), 'action']
  const values = [
    `'${table}'`,
    `${row}.id`,
    ...Object.values(copied).map((column) => `${row}.${column}`),
    `'${action}'`,
  ]
  return `insert into change_logs (${columns.join(', ')}) values (${values.join(', ')});`
}

/** SQL condition that is true if one of the columns has changed. Unlike `<>`, `is not` also works with null. */
const anyColumnHasChanged = (columns: string[]) =>
  columns.map((column) => `old.${column} is not new.${column}`).join(' or ')

export function createChangeLogUpdateTriggerSql(watch: WatchedTable) {
  return `create trigger trg_${watch.table}_change_logs_au after update on ${watch.table}
    when ${anyColumnHasChanged(watch.watched)}
    begin ${insertIntoChangeLog(watch, 'new', 'upsert')} end`
}

export function createChangeLogTriggersSql(watch: WatchedTable) {
  return [
    `create trigger trg_${watch.table}_change_logs_ai after insert on ${watch.table}
    begin ${insertIntoChangeLog(watch, 'new', 'upsert')} end`,
    createChangeLogUpdateTriggerSql(watch),
    `create trigger trg_${watch.table}_change_logs_ad after delete on ${watch.table}
    begin ${insertIntoChangeLog(watch, 'old', 'delete')} end`,
  ]
}

export function dropChangeLogTriggersSql(table: string) {
  return ['ai', 'au', 'ad'].map((event) => `drop trigger if exists trg_${table}_change_logs_${event}`)
}

/**
 * Returns the triggers that log updates of entries. Each update is logged only once: as a "status_change" if
 * `entry_date`, `is_finished` or `deleted_at` has changed, and as an "upsert" if only `content` has changed.
 */
export function createEntryUpdateTriggersSql() {
  const entries: WatchedTable = { table: 'entries', copied: { entry_id: 'id', entry_date: 'entry_date' }, watched: [] }
  const status = anyColumnHasChanged(['is_finished', 'entry_date', 'deleted_at'])
  return [
    `create trigger trg_entries_change_logs_au_content after update on entries
    when ${anyColumnHasChanged(['content'])} and not (${status})
    begin ${insertIntoChangeLog(entries, 'new', 'upsert')} end`,
    `create trigger trg_entries_change_logs_au_status after update on entries
    when ${status}
    begin ${insertIntoChangeLog(entries, 'new', 'status_change')} end`,
  ]
}
