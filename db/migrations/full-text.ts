/**
 * A full-text index over columns of a table. It stores no text of its own and finds a row by its implicit row id, so
 * compacting the file (VACUUM), which may renumber those, would have to rebuild the index afterwards.
 * Soft-deleted rows stay in it: every search joins the table and keeps what is live.
 */
export function fullTextIndex(table: string, columns: string[]) {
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
