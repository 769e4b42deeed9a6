import type { ReflectionPersonaRow } from '#db/records/reflections.ts'

export const REFLECTION_PERSONA_NAME_MAX_LENGTH = 80
export const REFLECTION_PERSONA_INSTRUCTIONS_MAX_LENGTH = 12_000

/** A named set of instructions for how the AI replies in a reflection. */
export interface ReflectionPersona {
  id: string
  name: string
  instructions: string
  builtIn: boolean
  /** Null for built-in personas. */
  updatedAt: string | null
}

export const DEFAULT_REFLECTION_PERSONA_ID = 'builtin:default'

export const DEFAULT_REFLECTION_PERSONA: ReflectionPersona = {
  id: DEFAULT_REFLECTION_PERSONA_ID,
  name: 'Default',
  instructions: '',
  builtIn: true,
  updatedAt: null,
}

/** Built-in personas are part of the program and aren't stored in the journal. */
export const BUILT_IN_REFLECTION_PERSONAS: readonly ReflectionPersona[] = [DEFAULT_REFLECTION_PERSONA]

export function getBuiltInReflectionPersona(id: string | null | undefined): ReflectionPersona | null {
  return BUILT_IN_REFLECTION_PERSONAS.find((persona) => persona.id === id) ?? null
}

/** Converts a stored persona. Returns null if it can't be used, because its name or its instructions are empty. */
export function storedPersonaToReflectionPersona(
  row: Pick<ReflectionPersonaRow, 'id' | 'name' | 'instructions' | 'updated_at'>,
): ReflectionPersona | null {
  if (!row.name.trim() || !row.instructions.trim()) return null
  const { id, name, instructions, updated_at: updatedAt } = row
  return { id, name, instructions, builtIn: false, updatedAt }
}
