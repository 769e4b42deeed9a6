/** What the user last chose in a reflection, for the next one. None of it says anything about the journal. */

import {
  migrateReflectModel,
  REFLECT_REASONING_EFFORT_VALUES,
  type ReflectModel,
  type ReflectReasoningEffort,
} from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'

const MODEL = 'reflect.lastUsedModel.tinfoil'
/** As earlier versions named it. The first that holds anything counts. */
const EARLIER_MODELS = ['reflect.lastUsedModel', 'chat.lastUsedModel']
const EFFORT = 'reflect.lastUsedReasoningEffort'
const PERSONA = 'reflect.lastUsedPersona'
const JOURNAL_MEMORY = 'reflect.lastUsedJournalMemory'

export function readLastUsedModel(): ReflectModel | null {
  const stored = [MODEL, ...EARLIER_MODELS].map(read).find(Boolean)
  return migrateReflectModel(stored)
}

export const saveLastUsedModel = (model: ReflectModel) => write(MODEL, model)

export function readLastUsedReasoningEffort(): ReflectReasoningEffort | null {
  const stored = read(EFFORT)
  return REFLECT_REASONING_EFFORT_VALUES.find((effort) => effort === stored) ?? null
}

export const saveLastUsedReasoningEffort = (effort: ReflectReasoningEffort) => write(EFFORT, effort)

export function readLastUsedPersona(): string {
  const id = read(PERSONA)?.trim() ?? ''
  return id.length >= 1 && id.length <= 64 ? id : DEFAULT_REFLECTION_PERSONA_ID
}

export const saveLastUsedPersona = (personaId: string) => write(PERSONA, personaId)

export const readJournalMemoryPreference = () => read(JOURNAL_MEMORY) !== 'false'
export const saveJournalMemoryPreference = (isEnabled: boolean) => write(JOURNAL_MEMORY, String(isEnabled))

function read(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function write(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // Forgotten with the next start, and no reason to disturb anyone.
  }
}
