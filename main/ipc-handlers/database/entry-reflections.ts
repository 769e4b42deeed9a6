/*
 * Handles the reflections that belong to an entry, and the questions for them that have not been
 * sent yet. Arguments are checked here, either by a schema or as plain strings, before the
 * database functions run. While the journal is locked, the two lists are empty and the other
 * requests fail.
 */
import { getReflectionTurnManager } from '../../chat/turn-manager.ts'
import {
  createEntryReflection,
  listEntryReflections,
  softDeleteEntryReflection,
} from '../../db-ops/entry-reflections.ts'
import { selectablePersonaIdOrDefault } from '../../db-ops/reflection-personas.ts'
import { listUnsentQuestions, saveUnsentQuestion } from '../../db-ops/unsent-messages.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import { entryReflectionCreateSchema, unsentQuestionSchema } from './schemas.ts'

export function registerEntryReflectionsHandlers(): void {
  handleWhenUnlocked('db:entryReflections:listByEntryId', { resultWhenLocked: [] }, (entryId) => {
    if (typeof entryId !== 'string') throw new Error('Entry id must be a string')
    return listEntryReflections(entryId)
  })

  handleWhenUnlocked('db:entryReflections:create', { errorWhenLocked: 'No active user' }, (payload) => {
    const reflection = parseIpcPayload('db:entryReflections:create', entryReflectionCreateSchema, payload)
    // The page sends some names with underscores, and they are renamed here for the database
    // function.
    const { entry_id: entryId, model, prompt, persona_id, journal_memory_enabled: journalMemoryEnabled } = reflection
    // An id that cannot be selected is replaced by the default persona, so it does not stop the
    // reflection from being created.
    const personaId = selectablePersonaIdOrDefault(persona_id)
    return createEntryReflection({ entryId, model, prompt, personaId, journalMemoryEnabled })
  })

  handleWhenUnlocked('db:entryReflections:delete', { errorWhenLocked: 'No active user' }, (chatId) => {
    if (typeof chatId !== 'string') throw new Error('Entry chat ID must be a string')
    const success = softDeleteEntryReflection(chatId)
    // If nothing was deleted, a running reply goes on and the window gets `success: false` instead
    // of an error.
    if (success) getReflectionTurnManager().abortTurn(chatId)
    return { success }
  })

  handleWhenUnlocked('db:entryReflections:listUnsent', { resultWhenLocked: [] }, (day) => {
    if (typeof day !== 'string') throw new Error('Day must be a string')
    // Unsent questions are listed by day, not by entry.
    return listUnsentQuestions(day)
  })
  handleWhenUnlocked('db:entryReflections:saveUnsent', { errorWhenLocked: 'No active user' }, (question) => {
    saveUnsentQuestion(parseIpcPayload('db:entryReflections:saveUnsent', unsentQuestionSchema, question))
  })
}
