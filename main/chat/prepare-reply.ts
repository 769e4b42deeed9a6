import { normalizeReflectReasoningEffort, resolveReflectModel } from '#shared/models.ts'
import type { ReflectionTurnRequest } from '#shared/reflection-turn.ts'
import { hasSessionEnded } from '../app-state/app-state.ts'
import { getMessage } from '../db-ops/chat-messages.ts'
import { getChatById } from '../db-ops/chats.ts'
import { resolveReflectionPersona } from '../db-ops/reflection-personas.ts'
import { getRewind } from '../db-ops/reflection-rewind.ts'
import { requireActiveUserId } from '../ipc/requests.ts'
import type { ReplyRequest } from './reply.ts'
import { resolveReflectionContext } from './selected-context.ts'

export interface PreparedReply extends Omit<ReplyRequest, 'accessToken' | 'proxyUrl' | 'signal'> {
  /** The text of the user's message. */
  prompt: string
}

/** Reads what a reply needs from the journal. Throws an error if no reply can start now. */
export function prepareReply(request: ReflectionTurnRequest): PreparedReply {
  const { reflectionId } = request
  const { chat, message } = requireChatAndUserMessage(request)
  const model = resolveReflectModel(request.model)
  return {
    chatId: reflectionId,
    prompt: message.content,
    model,
    reasoningEffort: normalizeReflectReasoningEffort(model, request.reasoningEffort),
    personaInstructions: resolveReflectionPersona(chat.persona_id).instructions,
    enableTools: chat.journal_memory_enabled && request.enableTools !== false,
    selectedContext: {
      messageId: message.id,
      resolve: async (registry) =>
        message.message_kind === 'message' ? resolveReflectionContext(message.content, registry, reflectionId) : null,
    },
  }
}

function requireChatAndUserMessage({ reflectionId, triggerUserMessageId }: ReflectionTurnRequest) {
  requireActiveUserId()
  if (hasSessionEnded()) throw new Error('No active session')
  const chat = getChatById(reflectionId)
  if (!chat) throw new Error('Chat not found')
  if (getRewind(reflectionId)) throw new Error('Restore or send the pending rewind before generating an answer')
  const message = getMessage(reflectionId, triggerUserMessageId)
  if (message?.role !== 'user') throw new Error('Chat reply must be started from an existing user message')
  return { chat, message }
}
