import { type Answer, type AsCaller, jsonBody, type Request } from './exchange.ts'
import type { Schema } from './schema.ts'
import { quoteName, tableRefusal } from './table-query.ts'

/** Procedures, as the hosted service answers them under "/rest/v1/rpc", with arguments by their names. */
export function createProcedures(schema: Schema, asCaller: AsCaller) {
  return async function answerProcedures(request: Request): Promise<Answer> {
    const name = request.path.join('/')
    if (request.method !== 'POST') throw tableRefusal(405, 'PGRST117', 'The local backend calls procedures with POST')
    const given = jsonBody(request)
    const parameters = schema.procedures.get(name)
    const passed = parameters?.filter((parameter) => parameter.name in given)
    if (passed?.length !== Object.keys(given).length) {
      const call = `public.${name}(${Object.keys(given).join(', ')})`
      throw tableRefusal(404, 'PGRST202', `Could not find the function ${call} in the schema cache`)
    }

    const call = passed.map((parameter) => `${quoteName(parameter.name)} => given.${quoteName(parameter.name)}`)
    const types = passed.map((parameter) => `${quoteName(parameter.name)} ${parameter.type}`)
    const source = passed.length > 0 ? ` from json_to_record($1::json) as given (${types.join(', ')})` : ''
    return asCaller(request, async (run) => {
      const [result] = await run<{ answer: string | null }>(
        `select to_json(public.${quoteName(name)}(${call.join(', ')}))::text as answer${source}`,
        passed.length > 0 ? [given] : [],
      )
      return { writtenJson: result?.answer ?? 'null' }
    })
  }
}
