import type { ReflectModel, ReflectReasoningEffort } from '#shared/models.ts'

/**
 * How a reflection is answered, with what changes it. Whoever owns the reflection keeps the choices and says why one could
 * not be kept; a change that fails also rejects, so that nothing goes on from it.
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
