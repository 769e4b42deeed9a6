import { normalizeReflectReasoningEffort, type ReflectModel, type ReflectReasoningEffort } from '#shared/models.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'

/** A stored prompt whose reply has not been started. */
export interface UnansweredPrompt {
  chatId: string
  messageId: string
  reasoningEffort: ReflectReasoningEffort
}

interface StoredPrompt extends UnansweredPrompt {
  model: ReflectModel
  journalMemoryEnabled: boolean
}

/** Makes the main process answer a stored prompt. Every view of the reflection is notified of the reply's progress. */
export async function startReply(prompt: StoredPrompt): Promise<ReflectionTurnSnapshot> {
  const { chatId, messageId, model, reasoningEffort, journalMemoryEnabled } = prompt
  const result = await reflect.startTurn({
    streamId: createReflectionStreamId(chatId),
    reflectionId: chatId,
    triggerUserMessageId: messageId,
    model,
    reasoningEffort: normalizeReflectReasoningEffort(model, reasoningEffort),
    enableTools: journalMemoryEnabled,
  })
  if (!result.success) throw new Error(result.error.message)
  return result.turn
}

/**
 * Starts the first reply of a new reflection. This doesn't wait for the view of the reflection, because the user may
 * leave before the view opens. If the reply can't be started, returns the prompt, so that the view can try again and
 * show the error.
 */
export async function startReplyOrReturnPrompt(prompt: StoredPrompt): Promise<UnansweredPrompt | undefined> {
  try {
    await startReply(prompt)
  } catch {
    return prompt
  }
}

const createReflectionStreamId = (chatId: string) => `reflection-${chatId}-${Date.now().toString(36)}`
