/**
 * Triggers that append a row to `change_logs`, the feed by which the window learns what changed. They run inside the
 * writing transaction, so the feed never shows a change that did not happen. Columns that are not watched, above all
 * `updated_at` and `sync_status`, change silently.
 */

interface WatchedTable {
  table: string
  /** Columns of `change_logs` besides `entity_id`, each with the column of the table that fills it. */
  copied: Record<string, string>
  /** The update trigger fires when one of these differs. */
  watched: string[]
}

type Action = 'upsert' | 'status_change' | 'delete'

function appendChange({ table, copied }: WatchedTable, row: 'new' | 'old', action: Action) {
  const columns = ['table_name', 'entity_id', ...Object.keys(copied), 'action']
  const values = [
    `'${table}'`,
    `${row}.id`,
    ...Object.values(copied).map((column) => `${row}.${column}`),
    `'${action}'`,
  ]
  return `insert into change_logs (${columns.join(', ')}) values (${values.join(', ')});`
}

/** Null-safe: a change from null to a value or back counts. */
const differs = (columns: string[]) => columns.map((column) => `old.${column} is not new.${column}`).join(' or ')

export function changeLogUpdateTrigger(watch: WatchedTable) {
  return `create trigger trg_${watch.table}_change_logs_au after update on ${watch.table}
    when ${differs(watch.watched)}
    begin ${appendChange(watch, 'new', 'upsert')} end`
}

export function changeLogTriggers(watch: WatchedTable) {
  return [
    `create trigger trg_${watch.table}_change_logs_ai after insert on ${watch.table}
    begin ${appendChange(watch, 'new', 'upsert')} end`,
    changeLogUpdateTrigger(watch),
    `create trigger trg_${watch.table}_change_logs_ad after delete on ${watch.table}
    begin ${appendChange(watch, 'old', 'delete')} end`,
  ]
}

export function dropChangeLogTriggers(table: string) {
  return ['ai', 'au', 'ad'].map((event) => `drop trigger if exists trg_${table}_change_logs_${event}`)
}

/**
 * An entry's update writes at most one row: "status_change" when its day, its finished flag or its deletion changed,
 * whatever else did, and "upsert" when only the content did.
 */
export function entryUpdateTriggers() {
  const entries: WatchedTable = { table: 'entries', copied: { entry_id: 'id', entry_date: 'entry_date' }, watched: [] }
  const status = differs(['is_finished', 'entry_date', 'deleted_at'])
  return [
    `create trigger trg_entries_change_logs_au_content after update on entries
    when ${differs(['content'])} and not (${status})
    begin ${appendChange(entries, 'new', 'upsert')} end`,
    `create trigger trg_entries_change_logs_au_status after update on entries
    when ${status}
    begin ${appendChange(entries, 'new', 'status_change')} end`,
  ]
}
