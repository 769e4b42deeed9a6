import { serializeReflectionCitations } from '#shared/citations.ts'
import type { PersistedAssistantMessage, ReflectionTurnSnapshot, ReflectionWorkLog } from '#shared/reflection-turn.ts'
import { REFLECTION_WORK_LOG_VERSION, sanitizeReflectionWorkLog } from '#shared/reflection-work-log.ts'
import { appendMessageToLiveChat } from '../db-ops/chat-messages.ts'

/** Adds the answer to its reflection. Returns null if the reflection was deleted during the reply. */
export function storeAnswer(
  turn: ReflectionTurnSnapshot,
): { message: PersistedAssistantMessage; chatName: string | null } | null {
  const { reflectionId, content, citations, model } = turn
  const workLog = buildPersistedWorkLog(turn)
  const stored = appendMessageToLiveChat({
    chatId: reflectionId,
    role: 'assistant',
    content,
    citations: serializeReflectionCitations(citations),
    workLog: workLog && JSON.stringify(workLog),
    model,
  })
  if (!stored) return null
  const { id, updated_at } = stored.message
  const message = { id, reflectionId, role: 'assistant', content, citations, workLog, model, updated_at } as const
  return { message, chatName: stored.chat.name }
}

/** Returns what the AI did before it answered: the tools that it used and the text that it wrote in between. */
function buildPersistedWorkLog({ startedAt, completedAt, activity }: ReflectionTurnSnapshot): ReflectionWorkLog | null {
  const duration = Date.parse(completedAt ?? startedAt) - Date.parse(startedAt)
  return sanitizeReflectionWorkLog({
    version: REFLECTION_WORK_LOG_VERSION,
    duration_ms: Math.max(0, duration), // negative if the system clock was set back during the reply
    items: activity,
  })
}
