import { type BackendRequest, type BackendResponse, parseJsonObject, type TransactionAsCaller } from './request.ts'
import type { Schema } from './schema.ts'
import { quoteName, tableError } from './table-query.ts'

/**
 * Calls PostgreSQL functions. Imitates the API of the hosted service under "/rest/v1/rpc". The request's body contains
 * the arguments by name.
 */
export function createProcedureHandler(schema: Schema, transactionAsCaller: TransactionAsCaller) {
  return async function handleProcedureCall(request: BackendRequest): Promise<BackendResponse> {
    const name = request.path.join('/')
    if (request.method !== 'POST') throw tableError(405, 'PGRST117', 'The local backend calls procedures with POST')
    const args = parseJsonObject(request)
    const parameters = schema.procedures.get(name)
    const passedParameters = parameters?.filter((parameter) => parameter.name in args)
    if (passedParameters?.length !== Object.keys(args).length) {
      const call = `public.${name}(${Object.keys(args).join(', ')})`
      throw tableError(404, 'PGRST202', `Could not find the function ${call} in the schema cache`)
    }

    const call = passedParameters.map(
      (parameter) => `${quoteName(parameter.name)} => given.${quoteName(parameter.name)}`,
    )
    const types = passedParameters.map((parameter) => `${quoteName(parameter.name)} ${parameter.type}`)
    const source = passedParameters.length > 0 ? ` from json_to_record($1::json) as given (${types.join(', ')})` : ''
    return transactionAsCaller(request, async (runSql) => {
      const [result] = await runSql<{ answer: string | null }>(
        `select to_json(public.${quoteName(name)}(${call.join(', ')}))::text as answer${source}`,
        passedParameters.length > 0 ? [args] : [],
      )
      return { jsonText: result?.answer ?? 'null' }
    })
  }
}
