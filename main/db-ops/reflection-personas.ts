/**
 * The personas that the user has written. A persona is a name with instructions for how the AI speaks in a reflection.
 * The built-in ones are in `shared/reflection-personas.ts`.
 */

import type { ReflectionPersonaRow } from '#db/records/reflections.ts'
import {
  DEFAULT_REFLECTION_PERSONA,
  DEFAULT_REFLECTION_PERSONA_ID,
  getBuiltInReflectionPersona,
  type ReflectionPersona,
  storedPersonaToReflectionPersona,
} from '#shared/reflection-personas.ts'
import { getDatabase } from '../db/connection.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, tombstone } from './records.ts'

const PERSONA_COLUMNS = 'id, name, instructions, updated_at, deleted_at, sync_status'

export function listReflectionPersonas(): ReflectionPersonaRow[] {
  return getDatabase()
    .prepare<[], ReflectionPersonaRow>(`
      select ${PERSONA_COLUMNS} from reflection_personas where deleted_at is null order by name, id`)
    .all()
}

function getReflectionPersonaById(id: string): ReflectionPersonaRow | null {
  const persona = getDatabase()
    .prepare<[string], ReflectionPersonaRow>(`
      select ${PERSONA_COLUMNS} from reflection_personas where id = ? and deleted_at is null`)
    .get(id)
  return persona ?? null
}

/** Returns the persona with this id, or the default persona if it has been deleted. */
export function resolveReflectionPersona(id: string): ReflectionPersona {
  const builtInPersona = getBuiltInReflectionPersona(id)
  if (builtInPersona) return builtInPersona
  const storedPersona = getReflectionPersonaById(id)
  const ownPersona = storedPersona && storedPersonaToReflectionPersona(storedPersona)
  return ownPersona ?? DEFAULT_REFLECTION_PERSONA
}

export function isSelectableReflectionPersonaId(id: string): boolean {
  return getBuiltInReflectionPersona(id) !== null || getReflectionPersonaById(id) !== null
}

/**
 * Returns the id of the persona for a new reflection. This is the given persona, or the default one if the given
 * persona doesn't exist any more. The user may have deleted it on another device while this device still shows it.
 */
export function selectablePersonaIdOrDefault(personaId: string | undefined): string {
  return personaId && isSelectableReflectionPersonaId(personaId) ? personaId : DEFAULT_REFLECTION_PERSONA_ID
}

type PersonaText = Pick<ReflectionPersonaRow, 'name' | 'instructions'>

export function createReflectionPersona({ name, instructions }: PersonaText): ReflectionPersonaRow {
  const id = insertRow('reflection_personas', { name, instructions }, nextWriteTime())
  notifyLocalWrite('reflection persona creation')
  return getReflectionPersonaById(id) as ReflectionPersonaRow
}

export function updateReflectionPersona(id: string, { name, instructions }: PersonaText): ReflectionPersonaRow {
  const { changes } = getDatabase()
    .prepare(`
      update reflection_personas set name = ?, instructions = ?, updated_at = ?, sync_status = 'dirty'
      where id = ? and deleted_at is null`)
    .run(name, instructions, nextWriteTime(), id)
  if (changes === 0) throw new Error('Persona not found')
  notifyLocalWrite('reflection persona update')
  return getReflectionPersonaById(id) as ReflectionPersonaRow
}

/** Deletes a persona. Its reflections continue with the default persona. */
export function deleteReflectionPersona(id: string): { success: boolean; resetReflectionCount: number } {
  const now = nextWriteTime()
  const deletion = getDatabase().transaction(() => {
    if (tombstone('reflection_personas', [id], now) === 0) return { success: false, resetReflectionCount: 0 }
    const { changes } = getDatabase()
      .prepare(`
        update chats set persona_id = ?, updated_at = ?, sync_status = 'dirty'
        where persona_id = ? and deleted_at is null`)
      .run(DEFAULT_REFLECTION_PERSONA_ID, now, id)
    return { success: true, resetReflectionCount: changes }
  })()
  if (deletion.success) notifyLocalWrite('reflection persona deletion')
  return deletion
}
