import { type BackendRequest, type BackendResponse, parseJsonObject, type TransactionAsCaller } from './request.ts'
import type { Parameter, Schema } from './schema.ts'
import { quoteName, tableApiError } from './table-query.ts'

/**
 * Calls PostgreSQL functions. Imitates the API of the hosted service under "/rest/v1/rpc". The request's body contains
 * the arguments by name.
 */
export function createProcedureHandler(schema: Schema, transactionAsCaller: TransactionAsCaller) {
  return async function handleProcedureCall(request: BackendRequest): Promise<BackendResponse> {
    if (request.method !== 'POST') throw tableApiError(405, 'PGRST117', 'The local backend calls procedures with POST')
    const name = request.path.join('/')
    const args = parseJsonObject(request)
    const parameters = findParameters(schema, name, Object.keys(args))
    const values = parameters.length > 0 ? [args] : []
    return transactionAsCaller(request, async (runSql) => {
      const [row] = await runSql<{ answer: string | null }>(createProcedureCall(name, parameters), values)
      return { jsonText: row?.answer ?? 'null' }
    })
  }
}

function findParameters(schema: Schema, procedure: string, names: string[]): Parameter[] {
  const parameters = schema.procedures.get(procedure)?.filter(({ name }) => names.includes(name))
  if (parameters?.length === names.length) return parameters
  const call = `public.${procedure}(${names.join(', ')})`
  throw tableApiError(404, 'PGRST202', `Could not find the function ${call} in the schema cache`)
}

/** Returns the SQL that calls a procedure. The placeholder `$1` stands for a JSON object with all arguments. */
function createProcedureCall(procedure: string, parameters: Parameter[]): string {
  const args = parameters.map(({ name }) => `${quoteName(name)} => given.${quoteName(name)}`)
  const columns = parameters.map(({ name, type }) => `${quoteName(name)} ${type}`)
  const from = columns.length > 0 ? ` from json_to_record($1::json) as given (${columns.join(', ')})` : ''
  return `select to_json(public.${quoteName(procedure)}(${args.join(', ')}))::text as answer${from}`
}
