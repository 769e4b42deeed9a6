import type { Database } from './database.ts'
import { quoteName } from './table-query.ts'

export interface Table {
  name: string
  /** As it stands in a statement. */
  sqlName: string
  columns: string[]
  primaryKey: string[]
}

export interface Parameter {
  name: string
  type: string
}

/** What clients can address: the public tables and procedures. Nothing but the migrations changes them. */
export interface Schema {
  tables: Map<string, Table>
  procedures: Map<string, Parameter[]>
}

export function readSchema(database: Database): Promise<Schema> {
  return database.transaction(async (run) => {
    const tables = await run<{ name: string; columns: string[]; primaryKey: string[] }>(`
      select c.relname::text as name,
        array(select attname::text from pg_attribute
          where attrelid = c.oid and attnum > 0 and not attisdropped order by attnum) as columns,
        array(select a.attname::text from pg_index i join pg_attribute a on a.attrelid = c.oid and a.attnum = any (i.indkey)
          where i.indrelid = c.oid and i.indisprimary) as "primaryKey"
      from pg_class c where c.relnamespace = 'public'::regnamespace and c.relkind = 'r'`)
    const procedures = await run<{ name: string; names: string[] | null; types: string[] }>(`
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
