import { normalizeReflectReasoningEffort, type ReflectModel, type ReflectReasoningEffort } from '#shared/models.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'

interface StoredPrompt {
  chatId: string
  messageId: string
  model: ReflectModel
  reasoningEffort: ReflectReasoningEffort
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
