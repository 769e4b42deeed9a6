/**
 * Returns the statements that create a full-text index for some columns of a table, and triggers that keep it up to
 * date.
 *
 * - The index finds a row by its `rowid`, which `VACUUM` may change. After a `VACUUM`, the index would have to be
 *   rebuilt.
 * - Soft-deleted rows stay in the index. Each search has to join the table and leave them out.
 */
export function createFullTextIndex(table: string, columns: string[]) {
  const index = `${table}_fts`
  const names = columns.join(', ')
  const values = (row: 'new' | 'old') => [`${row}.rowid`, ...columns.map((column) => `${row}.${column}`)].join(', ')
  const add = `insert into ${index} (rowid, ${names}) values (${values('new')});`
  const remove = `insert into ${index} (${index}, rowid, ${names}) values ('delete', ${values('old')});`
  return [
    `create virtual table ${index} using fts5(
      ${names}, content='${table}', content_rowid='rowid',
      tokenize='unicode61 remove_diacritics 2', prefix='2 3'
    )`,
    `create trigger trg_${index}_ai after insert on ${table} begin ${add} end`,
    `create trigger trg_${index}_ad after delete on ${table} begin ${remove} end`,
    `create trigger trg_${index}_au after update of ${names} on ${table} begin ${remove} ${add} end`,
    `insert into ${index} (${index}) values ('rebuild')`,
  ]
}
