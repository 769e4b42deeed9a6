import { onlyRow, type Run } from './database.ts'
import type { Answer, AsCaller, Request } from './exchange.ts'
import type { Schema } from './schema.ts'
import { quoteName, TableQuery, tableRefusal } from './table-query.ts'

/**
 * Tables and procedures, as the hosted service answers them under "/rest/v1". PostgreSQL writes the JSON: devices compare
 * times as text, so these must read exactly as on the hosted service.
 */
export function createTables(schema: Schema, asCaller: AsCaller) {
  return function answerTables(request: Request): Promise<Answer> {
    const [name = '', procedure, ...rest] = request.path
    if (name === 'rpc' && procedure && rest.length === 0) return callProcedure(request, procedure)
    if (procedure !== undefined) throw tableRefusal(404, 'PGRST125', 'Invalid path specified in request URL')

    const table = schema.tables.get(name)
    if (!table) throw tableRefusal(404, 'PGRST205', `Could not find the table 'public.${name}' in the schema cache`)
    const { columns: knownColumns, primaryKey } = table
    const query = new TableQuery(name, request.query)
    const wishes = readWishes(request)
    const target = `public.${quoteName(name)}`

    switch (request.method) {
      case 'GET':
        return read()
      case 'POST':
        return insert()
      case 'PATCH':
        return update()
      default:
        throw tableRefusal(405, 'PGRST117', `The local backend has no ${request.method} for tables`)
    }

    function read() {
      const sql = `select ${query.selection()} from ${target}${query.where()}${query.orderAndRange()}`
      return asCaller(request, (run) => answerRows(run, sql, 200))
    }

    function insert() {
      const { columns, rows } = readRows()
      const names = columns.map(quoteName).join(', ')
      const given = `json_populate_recordset(null::${target}, ${query.values.place(JSON.stringify(rows))}::json)`
      return write(`insert into ${target} (${names}) select ${names} from ${given}${onConflict(columns)}`, 201)
    }

    function onConflict(columns: string[]) {
      if (!wishes.merge) return ''
      const key = request.query.get('on_conflict')?.split(',') ?? primaryKey
      const changes = columns.map((column) => `${quoteName(column)} = excluded.${quoteName(column)}`)
      return ` on conflict (${key.map(quoteName).join(', ')}) do update set ${changes.join(', ')}`
    }

    function update() {
      const { columns, rows } = readRows()
      if (rows.length !== 1) throw tableRefusal(400, 'PGRST102', 'An update takes one object')
      const names = columns.map(quoteName).join(', ')
      const given = `json_populate_record(null::${target}, ${query.values.place(JSON.stringify(rows[0]))}::json)`
      const where = query.where()
      if (!where) throw tableRefusal(400, '21000', 'UPDATE requires a WHERE clause')
      return write(`update ${target} set (${names}) = (select ${names} from ${given})${where}`, 200)
    }

    function write(sql: string, status: number): Promise<Answer> {
      return asCaller(request, async (run) => {
        if (wishes.rowsBack) return answerRows(run, `${sql} returning ${query.selection()}`, status)
        await run(sql, query.values.list)
        return { status: status === 201 ? 201 : 204 }
      })
    }

    async function answerRows(run: Run, sql: string, status: number): Promise<Answer> {
      const answered = await run<{ rows: string; count: number }>(
        `with answered as (${sql})
         select coalesce(json_agg(answered), '[]')::text as rows, count(*)::int as count from answered`,
        query.values.list,
      )
      const { rows, count } = onlyRow(answered)
      if (!wishes.oneObject) return { status, writtenJson: rows }
      if (count === 1) return { status, writtenJson: rows.slice(1, -1) }
      // Thrown inside the transaction: a write that hit more or fewer rows than one leaves nothing behind.
      throw tableRefusal(
        406,
        'PGRST116',
        'Cannot coerce the result to a single JSON object',
        `The result contains ${count} rows`,
      )
    }

    function readRows() {
      const body = parseJson(request)
      const rows = (Array.isArray(body) ? body : [body]) as Record<string, unknown>[]
      const columns = Object.keys(rows[0] ?? {})
      if (columns.length === 0) throw tableRefusal(400, 'PGRST102', 'Empty or invalid json')
      for (const row of rows) {
        const same = Object.keys(row).length === columns.length && columns.every((column) => column in row)
        if (!same) throw tableRefusal(400, 'PGRST102', 'All object keys must match')
      }
      const unknown = columns.find((column) => !knownColumns.includes(column))
      if (unknown) {
        throw tableRefusal(400, 'PGRST204', `Could not find the '${unknown}' column of '${name}' in the schema cache`)
      }
      return { columns, rows }
    }
  }

  function callProcedure(request: Request, name: string): Promise<Answer> {
    const procedure = schema.procedures.get(name)
    const given = request.body.length > 0 ? parseJson(request) : {}
    const names = Object.keys(given as object)
    if (request.method !== 'POST') throw tableRefusal(405, 'PGRST117', 'Procedures are called with POST')
    if (!procedure || names.some((argument) => !procedure.parameters.some((known) => known.name === argument))) {
      throw tableRefusal(
        404,
        'PGRST202',
        `Could not find the function public.${name}(${names.join(', ')}) in the schema cache`,
      )
    }
    const passed = procedure.parameters.filter((parameter) => names.includes(parameter.name))
    const list = passed.map(({ name: argument }) => `${quoteName(argument)} => given.${quoteName(argument)}`)
    const columns = passed.map((parameter) => `${quoteName(parameter.name)} ${parameter.type}`)
    const source = passed.length > 0 ? ` from json_to_record($1::json) as given (${columns.join(', ')})` : ''
    return asCaller(request, async (run) => {
      const [result] = await run<{ answer: string | null }>(
        `select to_json(public.${quoteName(name)}(${list.join(', ')}))::text as answer${source}`,
        passed.length > 0 ? [JSON.stringify(given)] : [],
      )
      return { writtenJson: result?.answer ?? 'null' }
    })
  }
}

/** The headers that shape an answer. One that is not understood is refused, like an unknown filter. */
function readWishes({ headers }: Request) {
  const wishes = { rowsBack: false, merge: false, oneObject: false }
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

function parseJson(request: Request): unknown {
  try {
    const body: unknown = JSON.parse(request.body.toString('utf8'))
    if (typeof body === 'object' && body !== null) return body
  } catch {
    // Answered below, like any other body that holds no rows.
  }
  throw tableRefusal(400, 'PGRST102', 'Empty or invalid json')
}
