import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import { db } from '../db/connection.ts'

/** Whether a reflection can be begun with it: the default one, or one of the user's that is still there. */
export function isSelectableReflectionPersonaId(personaId: string): boolean {
  if (personaId === DEFAULT_REFLECTION_PERSONA_ID) return true
  const stored = db().prepare('select 1 from reflection_personas where id = ? and deleted_at is null').get(personaId)
  return stored !== undefined
}
