import type { Database, RunSql } from './database.ts'
import { quoteName } from './table-query.ts'

export interface Table {
  name: string
  /** The quoted name for SQL statements, such as `public."entries"`. */
  sqlName: string
  columns: string[]
  primaryKey: string[]
}

export interface Parameter {
  name: string
  type: string
}

/**
 * The tables and procedures that clients can use. They are read once at the start, because only migrations change them.
 */
export interface Schema {
  tables: Map<string, Table>
  procedures: Map<string, Parameter[]>
}

export function readSchema(database: Database): Promise<Schema> {
  return database.transaction(async (runSql) => ({
    tables: await readTables(runSql),
    procedures: await readProcedures(runSql),
  }))
}

async function readTables(runSql: RunSql): Promise<Schema['tables']> {
  const rows = await runSql<{ name: string; columns: string[]; primaryKey: string[] }>(`
      select c.relname::text as name,
        array(select attname::text from pg_attribute
          where attrelid = c.oid and attnum > 0 and not attisdropped order by attnum) as columns,
        array(select a.attname::text from pg_index i join pg_attribute a on a.attrelid = c.oid and a.attnum = any (i.indkey)
          where i.indrelid = c.oid and i.indisprimary) as "primaryKey"
      from pg_class c where c.relnamespace = 'public'::regnamespace and c.relkind = 'r'`)
  return new Map(rows.map((row) => [row.name, { ...row, sqlName: `public.${quoteName(row.name)}` }]))
}

async function readProcedures(runSql: RunSql): Promise<Schema['procedures']> {
  const rows = await runSql<{ name: string; parameterNames: string[] | null; parameterTypes: string[] }>(`
      select proname::text as name, proargnames as "parameterNames",
        array(select format_type(type, null) from unnest(proargtypes) as type) as "parameterTypes"
      from pg_proc where pronamespace = 'public'::regnamespace and prorettype <> 'trigger'::regtype`)
  const procedures: Schema['procedures'] = new Map()
  for (const { name, parameterNames, parameterTypes } of rows) {
    const parameters = parameterTypes.map((type, index) => ({ name: parameterNames?.[index] ?? '', type }))
    procedures.set(name, parameters)
  }
  return procedures
}
