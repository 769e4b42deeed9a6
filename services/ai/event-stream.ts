/**
 * Reads an answer that comes in pieces: events of text, parted by an empty line, each with a piece of the answer as JSON and
 * the last one with "[DONE]". The pieces are told to whoever shows them, and put together to the answer that would have come
 * at once.
 */

import type { AiUsage, ChatCompletionChoice, ChatCompletionResponse, ChatToolCall } from './chat-types.ts'
import { markUnusableAnswer } from './errors.ts'

export interface ChatStreamCallbacks {
  onContentDelta?: (text: string) => void
  onReasoningDelta?: (text: string) => void
  /** Once for each tool call, as soon as its name is known; its arguments still follow. */
  onToolCallStart?: (call: { index: number; id: string; name: string }) => void
}

/** A piece of the answer. Any field may be missing or of another type. */
interface Chunk {
  id?: unknown
  object?: unknown
  created?: unknown
  model?: unknown
  usage?: unknown
  choices?: unknown
}

interface ChoiceDelta {
  index?: number
  delta?: {
    role?: unknown
    content?: unknown
    reasoning_content?: unknown
    reasoning?: unknown
    tool_calls?: unknown
  } | null
  finish_reason?: string | null
}

interface ToolCallDelta {
  index?: unknown
  id?: unknown
  function?: { name?: unknown; arguments?: unknown } | null
}

interface ChoiceSoFar {
  role: string
  content: string
  reasoning: string
  finishReason?: string
  toolCalls: Map<number, { id: string; name: string; arguments: string; isAnnounced: boolean }>
}

export async function readOpenAiChatCompletionStream(options: {
  response: Response
  requestId: string
  /** Named in the result when the service names none. */
  requestModel: string
  callbacks?: ChatStreamCallbacks
  /** Whether an answer without its last event counts as cut off. */
  requireDone?: boolean
}): Promise<ChatCompletionResponse> {
  const { response, requestId, requestModel, callbacks = {}, requireDone = true } = options
  const contentType = response.headers.get('content-type')
  const body = response.body
  if (!contentType?.toLowerCase().includes('text/event-stream')) {
    await body?.cancel()
    throw unusable(`Streaming chat completion returned unexpected content-type: ${contentType ?? 'missing'}`)
  }
  if (!body) throw new Error('Streaming chat completion did not return a body')

  const answer = new AnswerSoFar({ id: `stream-${requestId}`, model: requestModel }, callbacks)
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let buffer = ''
  try {
    for (;;) {
      const { done, value } = await reader.read()
      buffer += done ? decoder.decode() : decoder.decode(value, { stream: true })
      for (let end = getSseBoundary(buffer); end; end = getSseBoundary(buffer)) {
        answer.takeEvent(buffer.slice(0, end.at))
        buffer = buffer.slice(end.at + end.length)
      }
      if (done) break
    }
    if (buffer.trim()) answer.takeEvent(buffer)
  } catch (error) {
    // The service may stop writing.
    reader.cancel(error).catch(() => {})
    throw error
  } finally {
    reader.releaseLock()
  }
  if (requireDone && !answer.isDone) throw new Error('Streaming chat completion ended without DONE marker')
  return answer.complete()
}

class AnswerSoFar {
  isDone = false
  readonly #head: { id: string; object: string; created: number; model: string }
  readonly #choices = new Map<number, ChoiceSoFar>()
  readonly #callbacks: ChatStreamCallbacks
  #usage: AiUsage | undefined

  constructor(known: { id: string; model: string }, callbacks: ChatStreamCallbacks) {
    this.#head = { ...known, object: 'chat.completion', created: Math.floor(Date.now() / 1000) }
    this.#callbacks = callbacks
  }

  takeEvent(block: string): void {
    if (this.isDone) {
      if (!block.trim()) return
      throw unusable('Streaming chat completion returned data after DONE marker')
    }
    const data = readSseData(block)
    if (data === null) return
    if (data === '[DONE]') this.isDone = true
    else this.#takeChunk(parseChunk(data))
  }

  complete(): ChatCompletionResponse {
    const choices = [...this.#choices].sort(([a], [b]) => a - b).map(([index, choice]) => completeChoice(index, choice))
    if (choices.length === 0) throw unusable('Streaming chat completion returned no choices')
    return { ...this.#head, choices, usage: this.#usage }
  }

  #takeChunk({ id, object, created, model, usage, choices }: Chunk): void {
    const head = this.#head
    if (isText(id)) head.id = id
    if (typeof created === 'number') head.created = created
    if (isText(model)) head.model = model
    if (isText(object)) head.object = object === 'chat.completion.chunk' ? 'chat.completion' : object
    this.#usage = parseOpenAiUsage(usage) ?? this.#usage
    for (const choice of objectsIn<ChoiceDelta>(choices)) this.#takeChoice(choice)
  }

  #takeChoice({ index = 0, delta, finish_reason }: ChoiceDelta): void {
    const choice = this.#getChoiceState(index)
    const { role, content, reasoning_content, reasoning, tool_calls } = delta ?? {}
    if (isText(role)) choice.role = role
    if (isText(content)) {
      choice.content += content
      this.#callbacks.onContentDelta?.(content)
    }
    const thought = typeof reasoning_content === 'string' ? reasoning_content : reasoning
    if (isText(thought)) {
      choice.reasoning += thought
      this.#callbacks.onReasoningDelta?.(thought)
    }
    for (const call of objectsIn<ToolCallDelta>(tool_calls)) this.#accumulateToolCall(choice, call)
    choice.finishReason = finish_reason ?? choice.finishReason
  }

  #getChoiceState(index: number): ChoiceSoFar {
    const known = this.#choices.get(index)
    if (known) return known
    const choice: ChoiceSoFar = { role: 'assistant', content: '', reasoning: '', toolCalls: new Map() }
    this.#choices.set(index, choice)
    return choice
  }

  #accumulateToolCall({ toolCalls }: ChoiceSoFar, { index, id, function: called }: ToolCallDelta): void {
    if (typeof index !== 'number') return
    const call = toolCalls.get(index) ?? { id: '', name: '', arguments: '', isAnnounced: false }
    toolCalls.set(index, call)
    if (isText(id)) call.id = id
    if (isText(called?.name)) call.name = called.name
    if (isText(called?.arguments)) call.arguments += called.arguments
    if (call.isAnnounced || !call.id || !call.name) return
    call.isAnnounced = true
    this.#callbacks.onToolCallStart?.({ index, id: call.id, name: call.name })
  }
}

function completeChoice(index: number, choice: ChoiceSoFar): ChatCompletionChoice {
  const { role, content, reasoning, finishReason = 'stop' } = choice
  const toolCalls = finalizeToolCalls(choice)
  const message = {
    role,
    content,
    ...(reasoning && { reasoning_content: reasoning }),
    ...(toolCalls.length > 0 && { tool_calls: toolCalls }),
  }
  return { index, message, finish_reason: finishReason }
}

function finalizeToolCalls({ toolCalls }: ChoiceSoFar): ChatToolCall[] {
  return [...toolCalls]
    .sort(([a], [b]) => a - b)
    .filter(([, { id, name }]) => id && name)
    .map(([, { id, name, arguments: text }]) => ({ id, type: 'function', function: { name, arguments: text } }))
}

/** Where the first event ends, and how long the empty line behind it is. */
function getSseBoundary(buffer: string): { at: number; length: number } | null {
  const boundary = /\r\n\r\n|\n\n/.exec(buffer)
  return boundary && { at: boundary.index, length: boundary[0].length }
}

/** The data of one event, or null for a comment and the like. */
function readSseData(block: string): string | null {
  const lines = block
    .split(/\r?\n/)
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice('data:'.length).trim())
  return lines.length > 0 ? lines.join('\n').trim() : null
}

/** The text itself stays out of the message, which reaches the log and the chat. */
function parseChunk(data: string): Chunk {
  try {
    return JSON.parse(data) ?? {}
  } catch {
    throw unusable('Failed to parse streaming chat chunk')
  }
}

/** Null counts and counts that can't be are left out. */
export function parseOpenAiUsage(value: unknown): AiUsage | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const { prompt_tokens, completion_tokens, total_tokens, prompt_tokens_details } = value as AiUsage
  if (![prompt_tokens, completion_tokens, total_tokens].every(Number.isFinite)) return undefined
  const cached_tokens = prompt_tokens_details?.cached_tokens
  const isSound =
    Number.isInteger(cached_tokens) && Number(cached_tokens) >= 0 && Number(cached_tokens) <= prompt_tokens
  return {
    prompt_tokens,
    completion_tokens,
    total_tokens,
    ...(isSound && { prompt_tokens_details: { cached_tokens: Number(cached_tokens) } }),
  }
}

const unusable = (message: string) => markUnusableAnswer(new Error(message))

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

function objectsIn<Item>(value: unknown): Item[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'object' && item !== null) : []
}
