import { onlyRow } from './database.ts'
import { type Answer, type AsCaller, jsonRows, type Request } from './exchange.ts'
import type { Schema, Table } from './schema.ts'
import { quoteName, TableQuery, tableRefusal } from './table-query.ts'

/**
 * Tables, as the hosted service answers them under "/rest/v1". PostgreSQL writes the JSON: devices compare times as text, so
 * these must read exactly as on the hosted service.
 */
export function createTables(schema: Schema, asCaller: AsCaller) {
  return async function answerTables(request: Request): Promise<Answer> {
    const [name = '', ...rest] = request.path
    const table = schema.tables.get(name)
    if (!table || rest.length > 0) {
      throw tableRefusal(404, 'PGRST205', `Could not find the table 'public.${request.path.join('/')}'`)
    }
    const write = writers[request.method]
    if (!write) throw tableRefusal(405, 'PGRST117', `The local backend has no ${request.method} for tables`)

    const wishes = readWishes(request)
    const query = new TableQuery(name, request.query)
    const sql = write(table, query, request, wishes)
    const status = request.method === 'POST' ? 201 : 200

    return asCaller(request, async (run) => {
      if (request.method !== 'GET' && !wishes.rowsBack) {
        await run(sql, query.values)
        return { status: status === 201 ? 201 : 204 }
      }
      const returning = request.method === 'GET' ? '' : ` returning ${query.selection()}`
      const answered = await run<{ rows: string; count: number }>(
        `with answered as (${sql}${returning})
         select coalesce(json_agg(answered), '[]')::text as rows, count(*)::int as count from answered`,
        query.values,
      )
      const { rows, count } = onlyRow(answered)
      if (!wishes.oneObject) return { status, writtenJson: rows }
      if (count === 1) return { status, writtenJson: rows.slice(1, -1) }
      // Thrown inside the transaction: a write that hit more or fewer rows than one leaves nothing behind.
      const message = 'Cannot coerce the result to a single JSON object'
      throw tableRefusal(406, 'PGRST116', message, `The result contains ${count} rows`)
    })
  }
}

type WriteSql = (table: Table, query: TableQuery, request: Request, wishes: Wishes) => string

const select: WriteSql = (table, query) =>
  `select ${query.selection()} from ${table.sqlName}${query.where()}${query.orderAndRange()}`

const insert: WriteSql = (table, query, request, wishes) => {
  if (query.where() || query.orderAndRange()) throw tableRefusal(400, 'PGRST100', 'An insert takes no filter')
  const { names, rows } = readRows(table, request)
  const columns = names.map(quoteName).join(', ')
  const sql = `insert into ${table.sqlName} (${columns})
    select ${columns} from json_populate_recordset(null::${table.sqlName}, ${query.place(rows)}::json)`
  if (!wishes.merge) return sql

  const key = request.query.get('on_conflict')?.split(',') ?? table.primaryKey
  const changes = names.map((name) => `${quoteName(name)} = excluded.${quoteName(name)}`)
  return `${sql} on conflict (${key.map(quoteName).join(', ')}) do update set ${changes.join(', ')}`
}

const update: WriteSql = (table, query, request) => {
  const { names, rows } = readRows(table, request)
  if (rows.length !== 1) throw tableRefusal(400, 'PGRST102', 'An update takes one object')
  const columns = names.map(quoteName).join(', ')
  const where = query.where()
  if (!where) throw tableRefusal(400, '21000', 'UPDATE requires a WHERE clause')
  if (query.orderAndRange()) throw tableRefusal(400, 'PGRST100', 'An update takes no order and no range')
  return `update ${table.sqlName} set (${columns}) =
    (select ${columns} from json_populate_record(null::${table.sqlName}, ${query.place(rows[0])}::json))${where}`
}

const writers: Record<string, WriteSql> = { GET: select, POST: insert, PATCH: update }

function readRows(table: Table, request: Request) {
  const rows = jsonRows(request)
  const names = Object.keys(rows[0] ?? {})
  if (names.length === 0) throw tableRefusal(400, 'PGRST102', 'Empty or invalid json')
  for (const row of rows) {
    const isAlike = Object.keys(row).length === names.length && names.every((name) => name in row)
    if (!isAlike) throw tableRefusal(400, 'PGRST102', 'All object keys must match')
  }
  const unknown = names.find((name) => !table.columns.includes(name))
  if (unknown) {
    throw tableRefusal(400, 'PGRST204', `Could not find the '${unknown}' column of '${table.name}' in the schema cache`)
  }
  return { names, rows }
}

interface Wishes {
  rowsBack: boolean
  merge: boolean
  oneObject: boolean
}

/** The headers that shape an answer. One that is not understood is refused, like an unknown filter. */
function readWishes({ headers }: Request): Wishes {
  const wishes: Wishes = { rowsBack: false, merge: false, oneObject: false }
  for (const wish of (headers.prefer?.toString() ?? '').split(',').map((text) => text.trim())) {
    if (wish === 'return=representation') wishes.rowsBack = true
    else if (wish === 'resolution=merge-duplicates') wishes.merge = true
    else if (wish !== '' && wish !== 'return=minimal') {
      throw tableRefusal(400, 'PGRST122', `The local backend does not know the preference "${wish}"`)
    }
  }
  const accept = headers.accept ?? '*/*'
  if (accept === 'application/vnd.pgrst.object+json') wishes.oneObject = true
  else if (accept !== 'application/json' && accept !== '*/*') {
    throw tableRefusal(406, 'PGRST107', `None of these media types are available: ${accept}`)
  }
  const profile = headers['accept-profile'] ?? headers['content-profile'] ?? 'public'
  if (profile !== 'public') throw tableRefusal(406, 'PGRST106', 'The schema must be one of the following: public')
  if (headers.range) throw tableRefusal(400, 'PGRST103', 'The local backend takes ranges as limit and offset')
  return wishes
}
