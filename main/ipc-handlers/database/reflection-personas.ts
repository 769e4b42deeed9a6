import {
  createReflectionPersona,
  deleteReflectionPersona,
  listReflectionPersonas,
  updateReflectionPersona,
} from '../../db-ops/reflection-personas.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle } from '../../ipc/requests.ts'
import {
  reflectionPersonaCreateSchema,
  reflectionPersonaDeleteSchema,
  reflectionPersonaUpdateSchema,
} from './schemas.ts'

const NO_USER = { refusal: 'No active user' }

export function registerReflectionPersonasHandlers(): void {
  handle('db:reflectionPersonas:list', { locked: [] }, listReflectionPersonas)
  handle('db:reflectionPersonas:create', NO_USER, (persona) =>
    createReflectionPersona(parseIpcPayload('db:reflectionPersonas:create', reflectionPersonaCreateSchema, persona)),
  )
  handle('db:reflectionPersonas:update', NO_USER, (payload) => {
    const schema = reflectionPersonaUpdateSchema
    const { id, ...wording } = parseIpcPayload('db:reflectionPersonas:update', schema, payload)
    return updateReflectionPersona(id, wording)
  })
  handle('db:reflectionPersonas:delete', NO_USER, (payload) => {
    const { id } = parseIpcPayload('db:reflectionPersonas:delete', reflectionPersonaDeleteSchema, payload)
    const { success, resetReflectionCount } = deleteReflectionPersona(id)
    if (!success) throw new Error('Persona not found')
    return { success, resetReflectionCount }
  })
}
