import type { ReflectModel, ReflectReasoningEffort } from '#shared/models.ts'

/**
 * The settings of a reflection, with functions that change them. If a change can't be stored, its function shows an
 * error and also rejects, so that the caller doesn't continue with the new value.
 */
export interface ChatSettings {
  personaId: string
  setPersona: (personaId: string) => Promise<void>
  /** Whether the AI may read the journal. */
  journalMemoryEnabled: boolean
  setJournalMemoryEnabled: (isEnabled: boolean) => Promise<void>
  model: ReflectModel
  setModel: (model: ReflectModel) => Promise<void>
  reasoningEffort: ReflectReasoningEffort
  setReasoningEffort: (effort: ReflectReasoningEffort) => void
}
