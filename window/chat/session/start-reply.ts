import { normalizeReflectReasoningEffort, type ReflectModel, type ReflectReasoningEffort } from '#shared/models.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'

/** A stored prompt that nobody has begun to answer. */
export interface UnansweredPrompt {
  chatId: string
  messageId: string
  reasoningEffort: ReflectReasoningEffort
}

interface StoredPrompt extends UnansweredPrompt {
  model: ReflectModel
  journalMemoryEnabled: boolean
}

/** Has a stored prompt answered. Whoever looks at the reflection follows the reply by itself. */
export async function startReply(prompt: StoredPrompt): Promise<ReflectionTurnSnapshot> {
  const { chatId, messageId, model, reasoningEffort, journalMemoryEnabled } = prompt
  const start = await reflect.startTurn({
    streamId: `reflection-${chatId}-${Date.now().toString(36)}`,
    reflectionId: chatId,
    triggerUserMessageId: messageId,
    model,
    reasoningEffort: normalizeReflectReasoningEffort(model, reasoningEffort),
    enableTools: journalMemoryEnabled,
  })
  if (!start.success) throw new Error(start.error.message)
  return start.turn
}

/**
 * Whoever begins a reflection may leave before any view of it is there, so its first reply begins by itself. Where it can't,
 * the answer is for that view, which tries again and says why.
 */
export function startFirstReply(prompt: StoredPrompt): Promise<UnansweredPrompt | undefined> {
  return startReply(prompt).then(
    () => undefined,
    () => prompt,
  )
}
