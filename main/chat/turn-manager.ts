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
import { getErrorMessage } from '#shared/error-message.ts'
import type {
  PersistedAssistantMessage,
  ReflectionTurnError,
  ReflectionTurnRequest,
  ReflectionTurnSnapshot,
} from '#shared/reflection-turn.ts'
import { getAiAccessToken } from '../ai/service-access.ts'
import { getActiveUserId } from '../db/connection.ts'
import { markReflectionAnswerUnseen } from '../db-ops/reflection-attention.ts'
import { notifyWindows } from '../ipc/notices.ts'
import { requireActiveUserId } from '../ipc/requests.ts'
import { type PreparedReply, prepareReply } from './prepare-reply.ts'
import { type Reply, type ReplyRequest, runChatTurn } from './reply.ts'
import { storeAnswer } from './store-answer.ts'
import { generateTitleIfNeeded } from './title.ts'
import { createProgressCallbacks } from './turn-progress.ts'

const log = createLogger('ReflectionTurns')

/** The state of an ended turn is kept for this number of milliseconds, so that windows can still request it. */
const TERMINAL_TURN_TTL_MS = 5 * 60_000
/**
 * Minimum number of milliseconds between two updates of a growing answer. A long answer arrives in thousands of pieces,
 * and each update contains the whole text.
 */
const TEXT_INTERVAL_MS = 100

interface Turn {
  /** Each change replaces this object and never modifies it. State that was sent earlier therefore stays the same. */
  state: ReflectionTurnSnapshot
  readonly request: ReplyRequest
  /** The text of the user's message. */
  readonly prompt: string
  readonly controller: AbortController
  /** The time at which the state was last sent to the windows, as returned by `performance.now()`. */
  lastSentAt: number
  /** Sends the latest text when `TEXT_INTERVAL_MS` have passed. */
  textTimer?: NodeJS.Timeout
  /** Removes the ended turn after `TERMINAL_TURN_TTL_MS`. */
  cleanupTimer?: NodeJS.Timeout
}

export class ReflectionTurnManager {
  /** The running or latest reply (a "turn") of each reflection, by the reflection's id. */
  readonly #turns = new Map<string, Turn>()
  readonly #proxyUrl: string

  constructor(proxyUrl = TINFOIL_PROXY_URL) {
    this.#proxyUrl = proxyUrl
  }

  /**
   * Starts a reply in the background and returns its first state. If the reflection already has a running reply,
   * returns the state of the running reply instead.
   */
  startTurn(request: ReflectionTurnRequest): ReflectionTurnSnapshot {
    const { reflectionId } = request
    const currentTurn = this.#turns.get(reflectionId)
    if (currentTurn && isRunning(currentTurn)) {
      requireActiveUserId()
      return currentTurn.state
    }
    this.clearTerminalTurn(reflectionId)

    const preparedReply = prepareReply(request)
    const turn = createTurn(request, preparedReply, this.#proxyUrl)
    this.#turns.set(reflectionId, turn)
    this.#emit(turn)
    void this.#runTurn(turn)
    return turn.state
  }

  /** Returns null while the journal is locked, because the window must not show any of its text. */
  getTurn(reflectionId: string): ReflectionTurnSnapshot | null {
    if (!getActiveUserId()) return null
    return this.#turns.get(reflectionId)?.state ?? null
  }

  isAnswering(reflectionId: string): boolean {
    const turn = this.#turns.get(reflectionId)
    return turn !== undefined && isRunning(turn)
  }

  hasActiveTurns(): boolean {
    return [...this.#turns.values()].some(isRunning)
  }

  /**
   * Aborts the running reply. The reply ends when its current request or tool call notices this. `success` is false if
   * no reply was running.
   */
  abortTurn(reflectionId: string): { success: boolean } {
    const turn = this.#turns.get(reflectionId)
    if (!turn || !isRunning(turn)) return { success: false }
    turn.controller.abort()
    return { success: true }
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
  async #runTurn(turn: Turn): Promise<void> {
    try {
      const reply = await this.#generateReply(turn)
      if (!this.#isCurrent(turn)) return
      if (reply && !turn.controller.signal.aborted) {
        const needsTitle = this.#completeTurn(turn, reply)
        if (needsTitle) await this.#generateTitle(turn)
      } else {
        this.#endAbortedTurn(turn, reply)
      }
    } catch (error) {
      this.#failTurn(turn, error)
    }
  }

  /** Returns null if the user has stopped the reply before it was complete. */
  async #generateReply(turn: Turn): Promise<Reply | null> {
    const callbacks = createProgressCallbacks(
      () => turn.state,
      (change, isOnlyText) => this.#updateTurn(turn, change, isOnlyText),
    )
    try {
      return await runChatTurn(turn.request, callbacks)
    } catch (error) {
      if (turn.controller.signal.aborted) return null
      throw error
    }
  }

  /** Stores the answer, and then notifies the windows. Returns whether the reflection still needs a title. */
  #completeTurn(turn: Turn, reply: Reply): boolean {
    const finalState = createFinalState(turn.state, 'completed', reply)
    // A response can consist of reasoning only, or lose all its text to a content filter. Without this error, the
    // question would look as if it had been answered.
    if (!finalState.content) throw new Error('The model answered nothing')

    const stored = storeAnswer(finalState)
    if (stored) markAnswerUnseen(stored.message, finalState.completedAt)
    this.#endTurn(turn, { ...finalState, assistantMessage: stored?.message ?? null })
    return stored !== null && !stored.chatName?.trim()
  }

  /** Ends a turn that the user has stopped. The answer is only stored if it was already complete. */
  #endAbortedTurn(turn: Turn, reply: Reply | null): void {
    const finalState = createFinalState(turn.state, 'aborted', reply)
    const stored = finalState.content ? storeAnswer(finalState) : null
    this.#endTurn(turn, { ...finalState, assistantMessage: stored?.message ?? null })
  }

  #failTurn(turn: Turn, error: unknown): void {
    if (!this.#isCurrent(turn)) return
    const { streamId, reflectionId, triggerUserMessageId } = turn.state
    const turnError: ReflectionTurnError = {
      kind: 'generic',
      code: error instanceof ReflectionContextLimitError ? 'context_too_large' : 'stream_failed',
      message: getErrorMessage(error, 'Streaming failed'),
      userMessageId: triggerUserMessageId,
    }
    log.error('Reflection turn failed', { streamId, reflectionId, code: turnError.code, ...errorLogDetails(error) })
    this.#endTurn(turn, { status: 'error', activeTools: [], completedAt: new Date().toISOString(), error: turnError })
  }

  #endTurn(turn: Turn, finalChange: Partial<ReflectionTurnSnapshot>): void {
    this.#scheduleCleanup(turn)
    this.#updateTurn(turn, finalChange)
  }

  #scheduleCleanup(turn: Turn): void {
    const removeTurn = () => {
      if (this.#isCurrent(turn)) this.#turns.delete(turn.state.reflectionId)
    }
    turn.cleanupTimer = setTimeout(removeTurn, TERMINAL_TURN_TTL_MS)
    turn.cleanupTimer.unref()
  }

  /** Generates a title for the reflection. The turn has already ended, and a new one may have replaced it. */
  async #generateTitle(turn: Turn): Promise<void> {
    const { accessToken, proxyUrl, chatId, signal } = turn.request
    try {
      const reply = citationContentToPlainText(turn.state.content)
      await generateTitleIfNeeded({ chatId, prompt: turn.prompt, reply, accessToken, proxyUrl, signal })
      this.#updateTurn(turn, {}) // makes the windows read the new name
    } catch (error) {
      log.warn('Reflection title update failed after turn completion', errorLogDetails(error))
    }
  }

  /**
   * Returns false if the turn was interrupted, or replaced by a newer one. Such a turn must not store or send anything.
   */
  #isCurrent(turn: Turn): boolean {
    return this.#turns.get(turn.state.reflectionId) === turn
  }

  /**
   * Changes the state of the turn and sends it to the windows. While only the text grows, the state is sent at most
   * once every `TEXT_INTERVAL_MS`.
   */
  #updateTurn(turn: Turn, change: Partial<ReflectionTurnSnapshot>, isOnlyText = false): void {
    turn.state = { ...turn.state, ...change, updatedAt: new Date().toISOString() }
    const delay = turn.lastSentAt + TEXT_INTERVAL_MS - performance.now()
    if (isOnlyText && delay > 0) {
      turn.textTimer ??= setTimeout(() => this.#emit(turn), delay)
    } else {
      this.#emit(turn)
    }
  }

  /**
   * Sends the state of the turn to all windows. Cancels a delayed update, because this state already contains its text.
   */
  #emit(turn: Turn): void {
    clearTimeout(turn.textTimer)
    turn.textTimer = undefined
    turn.lastSentAt = performance.now()
    if (this.#isCurrent(turn) && getActiveUserId()) notifyWindows('chat:turn:update', turn.state)
  }
}

const isRunning = ({ state }: Turn) => state.status === 'submitted' || state.status === 'streaming'

function createTurn(request: ReflectionTurnRequest, { prompt, ...settings }: PreparedReply, proxyUrl: string): Turn {
  const controller = new AbortController()
  return {
    state: createFirstState(request, settings),
    request: {
      ...settings,
      accessToken: getAiAccessToken, // a function, because a token can expire during a long reply
      proxyUrl,
      signal: controller.signal,
    },
    prompt,
    controller,
    lastSentAt: 0,
  }
}

function createFirstState(
  { streamId, reflectionId, triggerUserMessageId }: ReflectionTurnRequest,
  { model, reasoningEffort }: Pick<ReplyRequest, 'model' | 'reasoningEffort'>,
): ReflectionTurnSnapshot {
  const startedAt = new Date().toISOString()
  return {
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
}

/** Returns the state of a turn that has ended without an error. Its `content` is the text that has to be stored. */
function createFinalState(state: ReflectionTurnSnapshot, status: 'completed' | 'aborted', reply: Reply | null) {
  const { citations = [], finishReason = null } = reply ?? {}
  const text = (reply?.content || state.content).trim()
  return {
    ...state,
    status,
    content: stripUnresolvedCitationMarkers(text, citations),
    citations,
    finishReason,
    activeTools: [],
    completedAt: new Date().toISOString(),
  }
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
