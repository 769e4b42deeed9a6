import { type RunSql, requireRow } from './database.ts'
import { type BackendRequest, type BackendResponse, parseJsonObjects, type TransactionAsCaller } from './request.ts'
import type { Schema, Table } from './schema.ts'
import { quoteName, TableQuery, tableApiError } from './table-query.ts'

/**
 * Reads and writes tables. Imitates the API of the hosted service under "/rest/v1". PostgreSQL itself converts the rows
 * to JSON, so that timestamps have the same format as on the hosted service. This is necessary because devices compare
 * timestamps as text.
 */
export function createTableHandler(schema: Schema, transactionAsCaller: TransactionAsCaller) {
  return async function handleTableRequest(request: BackendRequest): Promise<BackendResponse> {
    const [name = '', ...rest] = request.path
    const table = schema.tables.get(name)
    if (!table || rest.length > 0) {
      throw tableApiError(404, 'PGRST205', `Could not find the table 'public.${request.path.join('/')}'`)
    }
    const createStatement = STATEMENTS_BY_METHOD[request.method]
    if (!createStatement) throw tableApiError(405, 'PGRST117', `The local backend has no ${request.method} for tables`)

    const preferences = readPreferences(request)
    const query = new TableQuery(name, request.query)
    const sql = createStatement(table, query, request, preferences)
    const isRead = request.method === 'GET'
    const isInsert = request.method === 'POST'

    return transactionAsCaller(request, async (runSql) => {
      const readRows = (statement: string) => runAndReadRows(runSql, statement, query.values, preferences)
      if (isRead) return { jsonText: await readRows(sql) }
      if (preferences.returnsRows) {
        const rows = await readRows(`${sql} returning ${query.selectedColumns()}`)
        return { status: isInsert ? 201 : 200, jsonText: rows }
      }
      await runSql(sql, query.values)
      return { status: isInsert ? 201 : 204 }
    })
  }
}

/** Runs a statement, and returns its rows as JSON text. Call this in a transaction, so that an error undoes changes. */
async function runAndReadRows(
  runSql: RunSql,
  sql: string,
  values: unknown[],
  { returnsOneObject }: RequestPreferences,
): Promise<string> {
  const results = await runSql<{ rows: string; count: number }>(
    `with answered as (${sql})
     select coalesce(json_agg(answered), '[]')::text as rows, count(*)::int as count from answered`,
    values,
  )
  const { rows, count } = requireRow(results)
  if (!returnsOneObject) return rows
  const withoutBrackets = rows.slice(1, -1)
  if (count === 1) return withoutBrackets
  const message = 'Cannot coerce the result to a single JSON object'
  throw tableApiError(406, 'PGRST116', message, `The result contains ${count} rows`)
}

type CreateStatement = (
  table: Table,
  query: TableQuery,
  request: BackendRequest,
  preferences: RequestPreferences,
) => string

const createSelect: CreateStatement = (table, query) =>
  `select ${query.selectedColumns()} from ${table.sqlName}${query.whereClause()}${query.orderAndLimitClause()}`

const createInsert: CreateStatement = (table, query, request, preferences) => {
  if (query.whereClause() || query.orderAndLimitClause())
    throw tableApiError(400, 'PGRST100', 'An insert takes no filter')
  const { columnNames, rows } = readRows(table, request)
  const columns = columnNames.map(quoteName).join(', ')
  const sql = `insert into ${table.sqlName} (${columns})
    select ${columns} from json_populate_recordset(null::${table.sqlName}, ${query.addValue(rows)}::json)`
  if (!preferences.mergesDuplicates) return sql

  const keyColumns = request.query.get('on_conflict')?.split(',') ?? table.primaryKey
  const changes = columnNames.map((name) => `${quoteName(name)} = excluded.${quoteName(name)}`)
  return `${sql} on conflict (${keyColumns.map(quoteName).join(', ')}) do update set ${changes.join(', ')}`
}

const createUpdate: CreateStatement = (table, query, request) => {
  const { columnNames, rows } = readRows(table, request)
  if (rows.length !== 1) throw tableApiError(400, 'PGRST102', 'An update takes one object')
  const columns = columnNames.map(quoteName).join(', ')
  const whereClause = query.whereClause()
  if (!whereClause) throw tableApiError(400, '21000', 'UPDATE requires a WHERE clause')
  if (query.orderAndLimitClause()) throw tableApiError(400, 'PGRST100', 'An update takes no order and no range')
  return `update ${table.sqlName} set (${columns}) =
    (select ${columns} from json_populate_record(null::${table.sqlName}, ${query.addValue(rows[0])}::json))${whereClause}`
}

const STATEMENTS_BY_METHOD: Record<string, CreateStatement> = {
  GET: createSelect,
  POST: createInsert,
  PATCH: createUpdate,
}

/** Reads the rows in the request's body. Throws if a column doesn't exist, or if the rows have different columns. */
function readRows(table: Table, request: BackendRequest) {
  const rows = parseJsonObjects(request)
  const columnNames = Object.keys(rows[0] ?? {})
  if (columnNames.length === 0) throw tableApiError(400, 'PGRST102', 'Empty or invalid json')
  for (const row of rows) {
    const hasSameKeys = Object.keys(row).length === columnNames.length && columnNames.every((name) => name in row)
    if (!hasSameKeys) throw tableApiError(400, 'PGRST102', 'All object keys must match')
  }
  const unknownName = columnNames.find((name) => !table.columns.includes(name))
  if (unknownName) {
    const message = `Could not find the '${unknownName}' column of '${table.name}' in the schema cache`
    throw tableApiError(400, 'PGRST204', message)
  }
  return { columnNames, rows }
}

interface RequestPreferences {
  returnsRows: boolean
  mergesDuplicates: boolean
  returnsOneObject: boolean
}

/**
 * Reads the headers that say how to write rows and what the response should contain. Unknown values are refused,
 * because ignoring them could cause wrong results.
 */
function readPreferences({ headers }: BackendRequest): RequestPreferences {
  const preferences: RequestPreferences = { returnsRows: false, mergesDuplicates: false, returnsOneObject: false }
  const preferHeader = headers.prefer?.toString() ?? ''
  for (const preference of preferHeader.split(',').map((text) => text.trim())) {
    if (preference === 'return=representation') preferences.returnsRows = true
    else if (preference === 'resolution=merge-duplicates') preferences.mergesDuplicates = true
    else if (preference !== '' && preference !== 'return=minimal') {
      throw tableApiError(400, 'PGRST122', `The local backend does not know the preference "${preference}"`)
    }
  }
  const accept = headers.accept ?? '*/*'
  if (accept === 'application/vnd.pgrst.object+json') preferences.returnsOneObject = true
  else if (accept !== 'application/json' && accept !== '*/*') {
    throw tableApiError(406, 'PGRST107', `None of these media types are available: ${accept}`)
  }
  const profile = headers['accept-profile'] ?? headers['content-profile'] ?? 'public'
  if (profile !== 'public') throw tableApiError(406, 'PGRST106', 'The schema must be one of the following: public')
  if (headers.range) throw tableApiError(400, 'PGRST103', 'The local backend takes ranges as limit and offset')
  return preferences
}
