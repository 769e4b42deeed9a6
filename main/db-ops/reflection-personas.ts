/** The voices that the user wrote for reflections. The built-in ones live in code. */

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

const PERSONA = 'id, name, instructions, updated_at, deleted_at, sync_status'

export function listReflectionPersonas(): ReflectionPersonaRow[] {
  return getDatabase()
    .prepare<[], ReflectionPersonaRow>(`
      select ${PERSONA} from reflection_personas where deleted_at is null order by name, id`)
    .all()
}

function getReflectionPersonaById(id: string): ReflectionPersonaRow | null {
  const persona = getDatabase()
    .prepare<[string], ReflectionPersonaRow>(`
      select ${PERSONA} from reflection_personas where id = ? and deleted_at is null`)
    .get(id)
  return persona ?? null
}

/** Who answers in a reflection. One whose persona is gone is answered by the default one. */
export function resolveReflectionPersona(id: string): ReflectionPersona {
  const stored = getReflectionPersonaById(id)
  const own = stored && storedPersonaToReflectionPersona(stored)
  return getBuiltInReflectionPersona(id) ?? own ?? DEFAULT_REFLECTION_PERSONA
}

/** Whether a reflection can be begun with it: a built-in one, or one of the user's that is still there. */
export function isSelectableReflectionPersonaId(id: string): boolean {
  return getBuiltInReflectionPersona(id) !== null || getReflectionPersonaById(id) !== null
}

/** What a reflection begins with: a persona can be deleted on another device while it is still on the screen here. */
export function chooseReflectionPersonaId(wanted: string | undefined): string {
  return wanted && isSelectableReflectionPersonaId(wanted) ? wanted : DEFAULT_REFLECTION_PERSONA_ID
}

type Wording = Pick<ReflectionPersonaRow, 'name' | 'instructions'>

export function createReflectionPersona({ name, instructions }: Wording): ReflectionPersonaRow {
  const id = insertRow('reflection_personas', { name, instructions }, nextWriteTime())
  notifyLocalWrite('reflection persona creation')
  return getReflectionPersonaById(id) as ReflectionPersonaRow
}

export function updateReflectionPersona(id: string, { name, instructions }: Wording): ReflectionPersonaRow {
  const { changes } = getDatabase()
    .prepare(`
      update reflection_personas set name = ?, instructions = ?, updated_at = ?, sync_status = 'dirty'
      where id = ? and deleted_at is null`)
    .run(name, instructions, nextWriteTime(), id)
  if (changes === 0) throw new Error('Persona not found')
  notifyLocalWrite('reflection persona update')
  return getReflectionPersonaById(id) as ReflectionPersonaRow
}

/** Its reflections go on with the default one. */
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
