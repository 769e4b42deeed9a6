/**
 * Remembers the user's last choices in a reflection, as defaults for the next one. They are in the browser's local
 * storage, outside the encrypted journal, because they reveal nothing about it.
 */

import {
  migrateReflectModel,
  REFLECT_REASONING_EFFORT_VALUES,
  type ReflectModel,
  type ReflectReasoningEffort,
} from '#shared/models.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'

const MODEL_KEY = 'reflect.lastUsedModel.tinfoil'
/** Earlier versions stored the model under these keys. They are only read if `MODEL_KEY` has no value. */
const OLD_MODEL_KEYS = ['reflect.lastUsedModel', 'chat.lastUsedModel']
const EFFORT_KEY = 'reflect.lastUsedReasoningEffort'
const PERSONA_KEY = 'reflect.lastUsedPersona'
const JOURNAL_MEMORY_KEY = 'reflect.lastUsedJournalMemory'

const MAX_PERSONA_ID_LENGTH = 64

export function readLastUsedModel(): ReflectModel | null {
  const storedModel = [MODEL_KEY, ...OLD_MODEL_KEYS].map(readItem).find(Boolean)
  return migrateReflectModel(storedModel)
}

export const saveLastUsedModel = (model: ReflectModel) => saveItem(MODEL_KEY, model)

export function readLastUsedReasoningEffort(): ReflectReasoningEffort | null {
  const storedEffort = readItem(EFFORT_KEY)
  return REFLECT_REASONING_EFFORT_VALUES.find((effort) => effort === storedEffort) ?? null
}

export const saveLastUsedReasoningEffort = (effort: ReflectReasoningEffort) => saveItem(EFFORT_KEY, effort)

export function readLastUsedPersona(): string {
  const id = readItem(PERSONA_KEY)?.trim()
  return id && id.length <= MAX_PERSONA_ID_LENGTH ? id : DEFAULT_REFLECTION_PERSONA_ID
}

export const saveLastUsedPersona = (personaId: string) => saveItem(PERSONA_KEY, personaId)

export const readJournalMemoryPreference = () => readItem(JOURNAL_MEMORY_KEY) !== 'false'
export const saveJournalMemoryPreference = (isEnabled: boolean) => saveItem(JOURNAL_MEMORY_KEY, String(isEnabled))

function readItem(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function saveItem(key: string, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // Without local storage, the choice is forgotten at the next start. The user needs no error message for that.
  }
}
