/*
 * Answers the page's requests to list, create, change and delete reflection personas. While the
 * journal is locked, the list is empty and the other requests fail with the same error. Payloads
 * are parsed before they reach the database functions.
 */
import {
  createReflectionPersona,
  deleteReflectionPersona,
  listReflectionPersonas,
  updateReflectionPersona,
} from '../../db-ops/reflection-personas.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import {
  reflectionPersonaCreateSchema,
  reflectionPersonaDeleteSchema,
  reflectionPersonaUpdateSchema,
} from './schemas.ts'

const WHEN_LOCKED = { errorWhenLocked: 'No active user' }

export function registerReflectionPersonasHandlers(): void {
  handleWhenUnlocked('db:reflectionPersonas:list', { resultWhenLocked: [] }, listReflectionPersonas)
  handleWhenUnlocked('db:reflectionPersonas:create', WHEN_LOCKED, (persona) =>
    createReflectionPersona(parseIpcPayload('db:reflectionPersonas:create', reflectionPersonaCreateSchema, persona)),
  )
  handleWhenUnlocked('db:reflectionPersonas:update', WHEN_LOCKED, (payload) => {
    const schema = reflectionPersonaUpdateSchema
    // The id selects the row, and the rest, already trimmed by the schema, is what gets changed.
    const { id, ...wording } = parseIpcPayload('db:reflectionPersonas:update', schema, payload)
    return updateReflectionPersona(id, wording)
  })
  handleWhenUnlocked('db:reflectionPersonas:delete', WHEN_LOCKED, (payload) => {
    // The schema accepts only UUIDs, so an id such as "builtin:default" is refused before anything
    // is deleted.
    const { id } = parseIpcPayload('db:reflectionPersonas:delete', reflectionPersonaDeleteSchema, payload)
    const { success, resetReflectionCount } = deleteReflectionPersona(id)
    if (!success) throw new Error('Persona not found')
    return { success, resetReflectionCount }
  })
}
