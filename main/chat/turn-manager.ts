/**
 * The replies that are being written, at most one for each reflection. Whoever looks at one is sent all of it after every
 * change; the finished answer is stored before anybody hears that it is finished.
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
import { generateTitle } from './title.ts'
import { followReply } from './turn-progress.ts'

const log = createLogger('ReflectionTurns')

/** How long an ended reply can still be asked for. */
const TERMINAL_TURN_TTL_MS = 5 * 60_000
/** A long answer grows some thousand times, and each time all of it would be sent. */
const TEXT_INTERVAL_MS = 100

interface Turn {
  /** Replaced with every change, never altered: what was sent keeps its values. */
  state: ReflectionTurnSnapshot
  controller: AbortController
  sentAt: number
  waitingText?: NodeJS.Timeout
  cleanup?: NodeJS.Timeout
}

const isRunning = ({ state: { status } }: Turn) => status === 'submitted' || status === 'streaming'

export class ReflectionTurnManager {
  readonly #turns = new Map<string, Turn>()
  readonly #proxyUrl: string

  constructor(proxyUrl = TINFOIL_PROXY_URL) {
    this.#proxyUrl = proxyUrl
  }

  /** The reply itself is written in the background. A running one is answered as it is. */
  startTurn(request: ReflectionTurnRequest): ReflectionTurnSnapshot {
    const { reflectionId, streamId, triggerUserMessageId } = request
    const current = this.#turns.get(reflectionId)
    if (current && isRunning(current)) {
      requireActiveUser()
      return current.state
    }
    this.clearTerminalTurn(reflectionId)

    const { chat, prompt } = requireQuestion(request)
    const model = resolveReflectModel(request.model)
    const reasoningEffort = normalizeReflectReasoningEffort(model, request.reasoningEffort)
    const controller = new AbortController()
    const reply: ReplyRequest = {
      // A reply can outlast its token, so each of its requests asks for one that is still good.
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
    const turn: Turn = { state, controller, sentAt: 0 }
    this.#turns.set(reflectionId, turn)
    this.#send(turn)
    void this.#run(turn, reply, prompt.content)
    return turn.state
  }

  /** Nothing while the journal is locked: what is said in it concerns no locked window. */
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

  /** The reply ends as soon as its present step notices. Tells whether there was one. */
  abortTurn(reflectionId: string): { success: boolean } {
    const success = this.isAnswering(reflectionId)
    if (success) this.#turns.get(reflectionId)?.controller.abort()
    return { success }
  }

  /** For when the journal is about to be closed: nothing of a reply that still runs is stored or heard of. */
  interruptActiveTurns(): void {
    for (const [reflectionId, turn] of this.#turns) {
      if (!isRunning(turn)) continue
      this.#turns.delete(reflectionId)
      clearTimeout(turn.waitingText)
      turn.controller.abort()
    }
  }

  /** Forgets an ended reply, whose question has been asked anew. Tells whether there was one. */
  clearTerminalTurn(reflectionId: string): boolean {
    const turn = this.#turns.get(reflectionId)
    if (!turn || isRunning(turn)) return false
    clearTimeout(turn.cleanup)
    return this.#turns.delete(reflectionId)
  }

  /** Whatever fails on the way, the reply ends. */
  async #run(turn: Turn, request: ReplyRequest, prompt: string): Promise<void> {
    const { signal } = request
    const progress = followReply(
      () => turn.state,
      (change, isText) => this.#change(turn, change, isText),
    )
    try {
      const reply = await runChatTurn(request, progress).catch((error) => {
        if (signal.aborted) return null
        throw error
      })
      if (!this.#isCurrent(turn)) return
      const isNameless = this.#finish(turn, reply)
      if (isNameless) await this.#nameChat(turn, request, prompt)
    } catch (error) {
      this.#fail(turn, error)
    }
  }

  /** Stores the answer and then says so. Tells whether the reflection still needs a title. */
  #finish(turn: Turn, reply: Reply | null): boolean {
    const status = turn.controller.signal.aborted ? 'aborted' : 'completed'
    const { citations = [], finishReason = null } = reply ?? {}
    const content = stripUnresolvedCitationMarkers((reply?.content || turn.state.content).trim(), citations)
    // Some models only think, and a filter may take all words. The question must not stand there as if it were answered.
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
    if (stored && status === 'completed') markUnseen(stored.message, completedAt)
    this.#end(turn, { ...ended, assistantMessage: stored?.message ?? null })
    return status === 'completed' && stored !== null && !stored.chatName?.trim()
  }

  /** The reply has ended by now, and another may have taken its place: its reflection is named all the same. */
  async #nameChat(turn: Turn, { accessToken, proxyUrl, chatId, signal }: ReplyRequest, prompt: string): Promise<void> {
    try {
      const reply = citationContentToPlainText(turn.state.content)
      await generateTitle({ chatId, prompt, reply, accessToken, proxyUrl, signal })
      this.#change(turn, {})
    } catch (error) {
      log.warn('Reflection title update failed after turn completion', describe(error))
    }
  }

  #fail(turn: Turn, error: unknown): void {
    if (!this.#isCurrent(turn)) return
    const { streamId, reflectionId, triggerUserMessageId: userMessageId } = turn.state
    const failure: ReflectionTurnError = {
      kind: 'generic',
      code: error instanceof ReflectionContextLimitError ? 'context_too_large' : 'stream_failed',
      message: errorText(error, 'Streaming failed'),
      userMessageId,
    }
    log.error('Reflection turn failed', { streamId, reflectionId, code: failure.code, ...describe(error) })
    this.#end(turn, { status: 'error', activeTools: [], completedAt: new Date().toISOString(), error: failure })
  }

  #end(turn: Turn, change: Partial<ReflectionTurnSnapshot>): void {
    const { reflectionId } = turn.state
    const forget = () => this.#isCurrent(turn) && this.#turns.delete(reflectionId)
    turn.cleanup = setTimeout(forget, TERMINAL_TURN_TTL_MS)
    turn.cleanup.unref()
    this.#change(turn, change)
  }

  /** A reply that was interrupted or replaced changes nothing any more. */
  #isCurrent(turn: Turn): boolean {
    return this.#turns.get(turn.state.reflectionId) === turn
  }

  #change(turn: Turn, change: Partial<ReflectionTurnSnapshot>, isText = false): void {
    turn.state = { ...turn.state, ...change, updatedAt: new Date().toISOString() }
    const wait = turn.sentAt + TEXT_INTERVAL_MS - performance.now()
    if (!isText || wait <= 0) this.#send(turn)
    else turn.waitingText ??= setTimeout(() => this.#send(turn), wait)
  }

  /** Takes waiting text along, so that none follows the end. */
  #send(turn: Turn): void {
    clearTimeout(turn.waitingText)
    turn.waitingText = undefined
    turn.sentAt = performance.now()
    if (this.#isCurrent(turn) && getActiveUserId()) notifyWindows('chat:turn:update', turn.state)
  }
}

/** All that a reply needs to begin with. */
function requireQuestion({ reflectionId, triggerUserMessageId }: ReflectionTurnRequest) {
  requireActiveUser()
  if (hasSessionEnded()) throw new Error('No active session')
  const chat = getChatById(reflectionId)
  if (!chat) throw new Error('Chat not found')
  if (getRewind(reflectionId)) throw new Error('Restore or send the pending rewind before generating an answer')
  const prompt = getMessage(reflectionId, triggerUserMessageId)
  if (prompt?.role !== 'user') throw new Error('Chat reply must be started from an existing user message')
  return { chat, prompt }
}

/** Null when the reflection was deleted meanwhile. */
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

/** What the model wrote and used on its way to the answer. */
function buildPersistedWorkLog({ startedAt, completedAt, activity }: ReflectionTurnSnapshot): ReflectionWorkLog | null {
  return sanitizeReflectionWorkLog({
    version: REFLECTION_WORK_LOG_VERSION,
    // The clock may have been set back meanwhile.
    duration_ms: Math.max(0, Date.parse(completedAt ?? startedAt) - Date.parse(startedAt)),
    items: activity,
  })
}

function markUnseen({ id, reflectionId }: PersistedAssistantMessage, createdAt: string): void {
  try {
    markReflectionAnswerUnseen({ reflectionId, assistantMessageId: id, createdAt })
  } catch (error) {
    log.warn('Reflection attention update failed after turn completion', describe(error))
  }
}

/** Never the message, which may quote the journal. */
function describe(error: unknown) {
  const { errorType, errorCode, requestId } = getAiErrorDiagnostics(error)
  return { errorType, errorCode, requestId }
}

const manager = new ReflectionTurnManager()

export const getReflectionTurnManager = () => manager
