/**
 * Manages the replies of the AI. A "turn" is one reply, from the user's stored message to the stored answer. Each
 * reflection has at most one turn. After each change, all windows receive the complete state of the turn. An answer is
 * stored before the windows are notified that it is completed.
 */

import { TINFOIL_PROXY_URL } from '#config/environment.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { ReflectionContextLimitError } from '#services/ai/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { citationContentToPlainText, stripUnresolvedCitationMarkers } from '#shared/citation-markers.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import { errorText } from '#shared/error-text.ts'
import { normalizeReflectReasoningEffort, resolveReflectModel } from '#shared/models.ts'
import type {
  PersistedAssistantMessage,
  ReflectionTurnError,
  ReflectionTurnRequest,
  ReflectionTurnSnapshot,
  ReflectionWorkLog,
} from '#shared/reflection-turn.ts'
import { REFLECTION_WORK_LOG_VERSION, sanitizeReflectionWorkLog } from '#shared/reflection-work-log.ts'
import { aiAccessToken } from '../ai/service-access.ts'
import { hasSessionEnded } from '../app-state/app-state.ts'
import { getActiveUserId } from '../db/connection.ts'
import { appendMessageToLiveChat, getMessage } from '../db-ops/chat-messages.ts'
import { getChatById } from '../db-ops/chats.ts'
import { markReflectionAnswerUnseen } from '../db-ops/reflection-attention.ts'
import { resolveReflectionPersona } from '../db-ops/reflection-personas.ts'
import { getRewind } from '../db-ops/reflection-rewind.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { requireActiveUser } from '../ipc/requests.ts'
import { type Reply, type ReplyRequest, runChatTurn } from './reply.ts'
import { resolveReflectionContext } from './selected-context.ts'
import { generateTitleIfNeeded } from './title.ts'
import { createProgressCallbacks } from './turn-progress.ts'

const log = createLogger('ReflectionTurns')

/** Milliseconds for which the state of an ended turn can still be requested. */
const TERMINAL_TURN_TTL_MS = 5 * 60_000
/**
 * Minimum number of milliseconds between two updates of a growing answer. A long answer arrives in thousands of pieces,
 * and each update contains the whole text.
 */
const TEXT_INTERVAL_MS = 100

interface Turn {
  /** Each change replaces this object and never modifies it. State that was sent earlier therefore stays the same. */
  state: ReflectionTurnSnapshot
  controller: AbortController
  lastSentAt: number
  textTimer?: NodeJS.Timeout
  cleanupTimer?: NodeJS.Timeout
}

const isRunning = ({ state: { status } }: Turn) => status === 'submitted' || status === 'streaming'

export class ReflectionTurnManager {
  readonly #turns = new Map<string, Turn>()
  readonly #proxyUrl: string

  constructor(proxyUrl = TINFOIL_PROXY_URL) {
    this.#proxyUrl = proxyUrl
  }

  /**
   * Starts a reply in the background and returns its first state. If a reply is already running, returns the state of
   * that one.
   */
  startTurn(request: ReflectionTurnRequest): ReflectionTurnSnapshot {
    const { reflectionId, streamId, triggerUserMessageId } = request
    const current = this.#turns.get(reflectionId)
    if (current && isRunning(current)) {
      requireActiveUser()
      return current.state
    }
    this.clearTerminalTurn(reflectionId)

    const { chat, prompt } = requireChatAndPrompt(request)
    const model = resolveReflectModel(request.model)
    const reasoningEffort = normalizeReflectReasoningEffort(model, request.reasoningEffort)
    const controller = new AbortController()
    const reply: ReplyRequest = {
      // An access token can expire during a long reply. This function returns a valid token for each request.
      accessToken: aiAccessToken,
      proxyUrl: this.#proxyUrl,
      chatId: reflectionId,
      model,
      reasoningEffort,
      personaInstructions: resolveReflectionPersona(chat.persona_id).instructions,
      enableTools: chat.journal_memory_enabled && request.enableTools !== false,
      selectedContext: {
        messageId: prompt.id,
        resolve: async (registry) =>
          prompt.message_kind === 'message' ? resolveReflectionContext(prompt.content, registry, reflectionId) : null,
      },
      signal: controller.signal,
    }
    const startedAt = new Date().toISOString()
    const state: ReflectionTurnSnapshot = {
      streamId,
      reflectionId,
      triggerUserMessageId,
      model,
      reasoningEffort,
      status: 'submitted',
      content: '',
      citations: [],
      finishReason: null,
      activity: [],
      activeTools: [],
      startedAt,
      completedAt: null,
      error: null,
      assistantMessage: null,
      updatedAt: startedAt,
    }
    const turn: Turn = { state, controller, lastSentAt: 0 }
    this.#turns.set(reflectionId, turn)
    this.#emit(turn)
    void this.#runTurn(turn, reply, prompt.content)
    return turn.state
  }

  /** Returns null while the journal is locked, because the window must not show any of its text. */
  getTurn(reflectionId: string): ReflectionTurnSnapshot | null {
    return getActiveUserId() ? (this.#turns.get(reflectionId)?.state ?? null) : null
  }

  isAnswering(reflectionId: string): boolean {
    const turn = this.#turns.get(reflectionId)
    return turn !== undefined && isRunning(turn)
  }

  hasActiveTurns(): boolean {
    return [...this.#turns.values()].some(isRunning)
  }

  /**
   * Stops the running reply. It ends when the current request or tool call notices the signal. `success` is false if no
   * reply was running.
   */
  abortTurn(reflectionId: string): { success: boolean } {
    const success = this.isAnswering(reflectionId)
    if (success) this.#turns.get(reflectionId)?.controller.abort()
    return { success }
  }

  /** Stops all running replies without storing them or notifying the windows. Call this before closing the journal. */
  interruptActiveTurns(): void {
    for (const [reflectionId, turn] of this.#turns) {
      if (!isRunning(turn)) continue
      this.#turns.delete(reflectionId)
      clearTimeout(turn.textTimer)
      turn.controller.abort()
    }
  }

  /** Removes the state of an ended turn. Returns false if there was none. */
  clearTerminalTurn(reflectionId: string): boolean {
    const turn = this.#turns.get(reflectionId)
    if (!turn || isRunning(turn)) return false
    clearTimeout(turn.cleanupTimer)
    return this.#turns.delete(reflectionId)
  }

  /** Generates the reply. Errors are never thrown: they end the turn with the status "error". */
  async #runTurn(turn: Turn, request: ReplyRequest, prompt: string): Promise<void> {
    const { signal } = request
    const progress = createProgressCallbacks(
      () => turn.state,
      (change, isText) => this.#updateTurn(turn, change, isText),
    )
    try {
      const reply = await runChatTurn(request, progress).catch((error) => {
        if (signal.aborted) return null
        throw error
      })
      if (!this.#isCurrent(turn)) return
      const isNameless = this.#finishTurn(turn, reply)
      if (isNameless) await this.#generateTitle(turn, request, prompt)
    } catch (error) {
      this.#failTurn(turn, error)
    }
  }

  /** Stores the answer, and then notifies the windows. Returns whether the reflection still needs a title. */
  #finishTurn(turn: Turn, reply: Reply | null): boolean {
    const status = turn.controller.signal.aborted ? 'aborted' : 'completed'
    const { citations = [], finishReason = null } = reply ?? {}
    const content = stripUnresolvedCitationMarkers((reply?.content || turn.state.content).trim(), citations)
    // A response can consist of reasoning only, or lose all its text to a content filter. Without this error, the
    // question would look as if it had been answered.
    if (status === 'completed' && !content) throw new Error('The model answered nothing')
    const completedAt = new Date().toISOString()
    const ended: ReflectionTurnSnapshot = {
      ...turn.state,
      status,
      content,
      citations,
      finishReason,
      activeTools: [],
      completedAt,
    }
    const stored = content ? storeAnswer(ended) : null
    if (stored && status === 'completed') markAnswerUnseen(stored.message, completedAt)
    this.#endTurn(turn, { ...ended, assistantMessage: stored?.message ?? null })
    return status === 'completed' && stored !== null && !stored.chatName?.trim()
  }

  /** Generates a title for the reflection. The turn has already ended, and a new one may have replaced it. */
  async #generateTitle(
    turn: Turn,
    { accessToken, proxyUrl, chatId, signal }: ReplyRequest,
    prompt: string,
  ): Promise<void> {
    try {
      const reply = citationContentToPlainText(turn.state.content)
      await generateTitleIfNeeded({ chatId, prompt, reply, accessToken, proxyUrl, signal })
      this.#updateTurn(turn, {})
    } catch (error) {
      log.warn('Reflection title update failed after turn completion', errorLogDetails(error))
    }
  }

  #failTurn(turn: Turn, error: unknown): void {
    if (!this.#isCurrent(turn)) return
    const { streamId, reflectionId, triggerUserMessageId: userMessageId } = turn.state
    const failure: ReflectionTurnError = {
      kind: 'generic',
      code: error instanceof ReflectionContextLimitError ? 'context_too_large' : 'stream_failed',
      message: errorText(error, 'Streaming failed'),
      userMessageId,
    }
    log.error('Reflection turn failed', { streamId, reflectionId, code: failure.code, ...errorLogDetails(error) })
    this.#endTurn(turn, { status: 'error', activeTools: [], completedAt: new Date().toISOString(), error: failure })
  }

  #endTurn(turn: Turn, change: Partial<ReflectionTurnSnapshot>): void {
    const { reflectionId } = turn.state
    const forget = () => this.#isCurrent(turn) && this.#turns.delete(reflectionId)
    turn.cleanupTimer = setTimeout(forget, TERMINAL_TURN_TTL_MS)
    turn.cleanupTimer.unref()
    this.#updateTurn(turn, change)
  }

  /** Returns false if the turn was interrupted or replaced by a new one. It must then not change anything. */
  #isCurrent(turn: Turn): boolean {
    return this.#turns.get(turn.state.reflectionId) === turn
  }

  #updateTurn(turn: Turn, change: Partial<ReflectionTurnSnapshot>, isText = false): void {
    turn.state = { ...turn.state, ...change, updatedAt: new Date().toISOString() }
    const wait = turn.lastSentAt + TEXT_INTERVAL_MS - performance.now()
    if (!isText || wait <= 0) this.#emit(turn)
    else turn.textTimer ??= setTimeout(() => this.#emit(turn), wait)
  }

  /**
   * Sends the state of the turn to all windows. Cancels a pending update, because it would arrive after this newer
   * state.
   */
  #emit(turn: Turn): void {
    clearTimeout(turn.textTimer)
    turn.textTimer = undefined
    turn.lastSentAt = performance.now()
    if (this.#isCurrent(turn) && getActiveUserId()) notifyWindows('chat:turn:update', turn.state)
  }
}

/** Returns the reflection and the user's message that the AI will answer. Throws an error if no reply can start now. */
function requireChatAndPrompt({ reflectionId, triggerUserMessageId }: ReflectionTurnRequest) {
  requireActiveUser()
  if (hasSessionEnded()) throw new Error('No active session')
  const chat = getChatById(reflectionId)
  if (!chat) throw new Error('Chat not found')
  if (getRewind(reflectionId)) throw new Error('Restore or send the pending rewind before generating an answer')
  const prompt = getMessage(reflectionId, triggerUserMessageId)
  if (prompt?.role !== 'user') throw new Error('Chat reply must be started from an existing user message')
  return { chat, prompt }
}

/** Returns null if the reflection was deleted during the reply. */
function storeAnswer(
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
  return sanitizeReflectionWorkLog({
    version: REFLECTION_WORK_LOG_VERSION,
    // The duration would be negative if the system clock was set back during the reply.
    duration_ms: Math.max(0, Date.parse(completedAt ?? startedAt) - Date.parse(startedAt)),
    items: activity,
  })
}

function markAnswerUnseen({ id, reflectionId }: PersistedAssistantMessage, createdAt: string): void {
  try {
    markReflectionAnswerUnseen({ reflectionId, assistantMessageId: id, createdAt })
  } catch (error) {
    log.warn('Reflection attention update failed after turn completion', errorLogDetails(error))
  }
}

/** Returns details of an error for the log. The error's message is left out, because it may quote the journal. */
function errorLogDetails(error: unknown) {
  const { errorType, errorCode, requestId } = getAiErrorDiagnostics(error)
  return { errorType, errorCode, requestId }
}

const manager = new ReflectionTurnManager()

export const getReflectionTurnManager = () => manager
