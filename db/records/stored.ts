/**
 * SQLite has no booleans and no lists, so the boolean columns contain 0 or 1, and the list columns contain JSON. A
 * column name has the same meaning in all tables. So any row can be converted by its column names alone, also the
 * result of a join.
 */
const BOOLEAN_COLUMNS = ['is_finished', 'discovery_done', 'is_stale', 'journal_memory_enabled']
const LIST_COLUMNS = ['emotion_tags', 'tags']

/** A row with the values that SQLite stores: 0 or 1 for booleans, and JSON for lists. */
export type Stored<Row> = {
  [Column in keyof Row]: Row[Column] extends boolean
    ? 0 | 1
    : Row[Column] extends string[] | null
      ? string | null
      : Row[Column]
}

export function fromStoredRow<Row extends object>(stored: Stored<Row>): Row {
  const row = { ...stored } as Record<string, unknown>
  for (const column of BOOLEAN_COLUMNS) {
    if (column in row) row[column] = row[column] === 1
  }
  for (const column of LIST_COLUMNS) {
    if (typeof row[column] === 'string') row[column] = JSON.parse(row[column])
  }
  return row as Row
}

export function toStoredRow<Row extends object>(row: Row): Stored<Row> {
  const stored = { ...row } as Record<string, unknown>
  for (const column of BOOLEAN_COLUMNS) {
    if (column in stored) stored[column] = stored[column] ? 1 : 0
  }
  for (const column of LIST_COLUMNS) {
    if (Array.isArray(stored[column])) stored[column] = JSON.stringify(stored[column])
  }
  return stored as Stored<Row>
}
