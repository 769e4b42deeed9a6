/*
 * Answers the "chat:" requests, which start, read and abort replies, preview linked journal
 * sources, and read or acknowledge the attention state of a reflection. Each handler first parses
 * its argument with a schema, and an invalid argument throws. Requests about replies then go to
 * one shared turn manager. The others check that a user is active before they read from the
 * database, and give an empty answer if not.
 */
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { parseReflectionContextHref } from '#shared/reflection-context-links.ts'
import { isLinkToReflection, readReflectionContextSource } from '../chat/selected-context.ts'
import { getReflectionTurnManager } from '../chat/turn-manager.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getChatById } from '../db-ops/chats.ts'
import { acknowledgeReflectionAttention, getReflectionAttention } from '../db-ops/reflection-attention.ts'
import { parseIpcPayload } from '../ipc/payload.ts'
import { handleEvenWhenLocked } from '../ipc/requests.ts'
import {
  reflectionAttentionAcknowledgeSchema,
  reflectionContextPreviewSchema,
  reflectionIdSchema,
  reflectionTurnStartSchema,
} from './chat-schemas.ts'

const log = createLogger('ChatIPC')

/**
 * These handlers also run while the journal is locked, so that invalid arguments cause the same error whether the
 * journal is locked or not. Each handler that reads the journal must therefore first check that the journal is
 * unlocked. For replies, the turn manager does this.
 */
export function registerChatHandlers(): void {
  // Fetched once at registration and shared by the three turn handlers.
  const turns = getReflectionTurnManager()

  handleEvenWhenLocked('chat:turn:start', (payload) => {
    const request = parseIpcPayload('chat:turn:start', reflectionTurnStartSchema, payload)
    // Parsing stays outside this block, so an invalid request throws, while an error from
    // `startTurn` becomes a normal result with a code and a message.
    try {
      return { success: true, turn: turns.startTurn(request) }
    } catch (error) {
      const message = getErrorMessage(error, 'Failed to start the chat reply')
      log.error('Reflection turn could not start', {
        reflectionId: request.reflectionId,
        ...getAiErrorDiagnostics(error),
      })
      return { success: false, error: { code: 'turn_start_failed', message } }
    }
  })
  handleEvenWhenLocked('chat:turn:get', (id) => turns.getTurn(parseIpcPayload('chat:turn:get', reflectionIdSchema, id)))
  handleEvenWhenLocked('chat:turn:abort', (id) =>
    turns.abortTurn(parseIpcPayload('chat:turn:abort', reflectionIdSchema, id)),
  )

  handleEvenWhenLocked('chat:context:preview', async (payload) => {
    const { href, reflectionId } = parseIpcPayload('chat:context:preview', reflectionContextPreviewSchema, payload)
    if (!getActiveUserId()) return null
    // A chat that does not exist is treated like one with journal memory turned off. Without a
    // `reflectionId` this check is skipped.
    if (reflectionId && !getChatById(reflectionId)?.journal_memory_enabled) return null
    const link = parseReflectionContextHref(href)
    if (!link || isLinkToReflection(link, reflectionId)) return null
    const source = await readReflectionContextSource(link)
    // Only these four fields go to the window. If there is no source, that empty value is returned
    // as it is.
    return source && { content: source.content, truncated: source.truncated, title: source.title, date: source.date }
  })

  handleEvenWhenLocked('chat:attention:get', (payload) => {
    const id = parseIpcPayload('chat:attention:get', reflectionIdSchema, payload)
    return isReadableChat(id) ? getReflectionAttention(id) : null
  })
  handleEvenWhenLocked('chat:attention:acknowledge', (payload) => {
    const seenReply = parseIpcPayload('chat:attention:acknowledge', reflectionAttentionAcknowledgeSchema, payload)
    // The left side is checked first, so nothing is acknowledged while the journal is locked or if
    // the chat is missing. The window then gets `acknowledged: false`.
    return { acknowledged: isReadableChat(seenReply.reflectionId) && acknowledgeReflectionAttention(seenReply) }
  })
}

/**
 * The order matters: the chat is looked up only once there is an active user.
 */
const isReadableChat = (id: string) => getActiveUserId() !== null && getChatById(id) !== null
