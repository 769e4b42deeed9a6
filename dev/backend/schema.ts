import type { Database } from './database.ts'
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
  return database.transaction(async (runSql) => {
    const tables = await runSql<{ name: string; columns: string[]; primaryKey: string[] }>(`
      select c.relname::text as name,
        array(select attname::text from pg_attribute
          where attrelid = c.oid and attnum > 0 and not attisdropped order by attnum) as columns,
        array(select a.attname::text from pg_index i join pg_attribute a on a.attrelid = c.oid and a.attnum = any (i.indkey)
          where i.indrelid = c.oid and i.indisprimary) as "primaryKey"
      from pg_class c where c.relnamespace = 'public'::regnamespace and c.relkind = 'r'`)
    const procedures = await runSql<{ name: string; names: string[] | null; types: string[] }>(`
      select proname::text as name, proargnames as names,
        array(select format_type(type, null) from unnest(proargtypes) as type) as types
      from pg_proc where pronamespace = 'public'::regnamespace and prorettype <> 'trigger'::regtype`)
    return {
      tables: new Map(tables.map((table) => [table.name, { ...table, sqlName: `public.${quoteName(table.name)}` }])),
      procedures: new Map(
        procedures.map(({ name, names, types }) => [
          name,
          types.map((type, index) => ({ name: names?.[index] ?? '', type })),
        ]),
      ),
    }
  })
}
