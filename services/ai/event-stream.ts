/**
 * Reads a streamed response of a chat model. The stream consists of server-sent events, separated by empty lines. Each
 * event contains a piece of the response as JSON, and the last one is "[DONE]". Callbacks receive the pieces as they
 * arrive. At the end, they are combined into the same object that a response without streaming would contain.
 */

import type { AiUsage, ChatCompletionChoice, ChatCompletionResponse, ChatToolCall } from './chat-types.ts'
import { markAsCausedByText } from './errors.ts'

export interface ChatStreamCallbacks {
  onContentDelta?: (text: string) => void
  onReasoningDelta?: (text: string) => void
  /** Called once for each tool call, as soon as its id and name are known. Its arguments arrive later. */
  onToolCallStart?: (call: { index: number; id: string; name: string }) => void
}

/** A piece of a streamed response. The server may leave out any field, or send a value of the wrong type. */
interface ChatCompletionChunk {
  id?: unknown
  object?: unknown
  created?: unknown
  model?: unknown
  usage?: unknown
  choices?: unknown
  error?: unknown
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

interface PartialChoice {
  role: string
  content: string
  reasoning: string
  finishReason?: string
  toolCalls: Map<number, { id: string; name: string; arguments: string; isAnnounced: boolean }>
}

export async function readOpenAiChatCompletionStream(options: {
  response: Response
  requestId: string
  /** The model name to return if the response doesn't contain one. */
  requestModel: string
  callbacks?: ChatStreamCallbacks
  /** Whether to throw an error if the stream ends without "[DONE]", because the response is then incomplete. */
  requireDone?: boolean
}): Promise<ChatCompletionResponse> {
  const { response, requestId, requestModel, callbacks = {}, requireDone = true } = options
  const body = await getStreamBody(response)
  const completion = new CompletionBuilder({ id: `stream-${requestId}`, model: requestModel }, callbacks)
  await readEvents(body, (event) => completion.addEvent(event))
  if (requireDone && !completion.isDone) throw new Error('Streaming chat completion ended without DONE marker')
  return completion.build()
}

async function getStreamBody({ headers, body }: Response): Promise<ReadableStream<Uint8Array>> {
  const contentType = headers.get('content-type')
  if (!contentType?.toLowerCase().includes('text/event-stream')) {
    await body?.cancel()
    const actualType = contentType ?? 'missing'
    throw createInvalidStreamError(`Streaming chat completion returned unexpected content-type: ${actualType}`)
  }
  if (!body) throw new Error('Streaming chat completion did not return a body')
  return body
}

/** Calls `onEvent` with the text of each server-sent event, as soon as the event is complete. */
async function readEvents(body: ReadableStream<Uint8Array>, onEvent: (event: string) => void): Promise<void> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  let buffer = ''
  try {
    for (;;) {
      const { done, value } = await reader.read()
      buffer += done ? decoder.decode() : decoder.decode(value, { stream: true })
      let boundary = getSseBoundary(buffer)
      while (boundary) {
        onEvent(buffer.slice(0, boundary.start))
        buffer = buffer.slice(boundary.end)
        boundary = getSseBoundary(buffer)
      }
      if (done) break
    }
    if (buffer.trim()) onEvent(buffer)
  } catch (error) {
    // Tell the AI service that it can stop sending.
    reader.cancel(error).catch(() => {})
    throw error
  } finally {
    reader.releaseLock()
  }
}

/** Combines the pieces of a streamed response. */
class CompletionBuilder {
  isDone = false
  readonly #metadata: { id: string; object: string; created: number; model: string }
  readonly #choices = new Map<number, PartialChoice>()
  readonly #callbacks: ChatStreamCallbacks
  #usage: AiUsage | undefined

  constructor(defaults: { id: string; model: string }, callbacks: ChatStreamCallbacks) {
    this.#metadata = { ...defaults, object: 'chat.completion', created: Math.floor(Date.now() / 1000) }
    this.#callbacks = callbacks
  }

  addEvent(event: string): void {
    if (this.isDone) {
      if (!event.trim()) return
      throw createInvalidStreamError('Streaming chat completion returned data after DONE marker')
    }
    const data = readSseData(event)
    if (data === null) return
    if (data === '[DONE]') this.isDone = true
    else this.#addChunk(parseChunk(data))
  }

  build(): ChatCompletionResponse {
    const choices = [...this.#choices].sort(([a], [b]) => a - b).map(([index, choice]) => buildChoice(index, choice))
    if (choices.length === 0) throw createInvalidStreamError('Streaming chat completion returned no choices')
    return { ...this.#metadata, choices, usage: this.#usage }
  }

  #addChunk({ id, object, created, model, usage, choices, error }: ChatCompletionChunk): void {
    // Some servers fail in the middle of a response and still send "[DONE]". Half a reply must not count as complete.
    if (error) throw new Error('The model failed during its response')
    const metadata = this.#metadata
    if (isNonEmptyText(id)) metadata.id = id
    if (typeof created === 'number') metadata.created = created
    if (isNonEmptyText(model)) metadata.model = model
    if (isNonEmptyText(object)) metadata.object = object === 'chat.completion.chunk' ? 'chat.completion' : object
    this.#usage = parseOpenAiUsage(usage) ?? this.#usage
    for (const choice of getObjects<ChoiceDelta>(choices)) this.#addChoiceDelta(choice)
  }

  #addChoiceDelta({ index = 0, delta, finish_reason }: ChoiceDelta): void {
    const choice = this.#getChoiceState(index)
    const { role, content, reasoning_content, reasoning, tool_calls } = delta ?? {}
    if (isNonEmptyText(role)) choice.role = role
    if (isNonEmptyText(content)) {
      choice.content += content
      this.#callbacks.onContentDelta?.(content)
    }
    const reasoningText = typeof reasoning_content === 'string' ? reasoning_content : reasoning
    if (isNonEmptyText(reasoningText)) {
      choice.reasoning += reasoningText
      this.#callbacks.onReasoningDelta?.(reasoningText)
    }
    for (const call of getObjects<ToolCallDelta>(tool_calls)) this.#accumulateToolCall(choice, call)
    choice.finishReason = finish_reason ?? choice.finishReason
  }

  #getChoiceState(index: number): PartialChoice {
    const existing = this.#choices.get(index)
    if (existing) return existing
    const choice: PartialChoice = { role: 'assistant', content: '', reasoning: '', toolCalls: new Map() }
    this.#choices.set(index, choice)
    return choice
  }

  #accumulateToolCall({ toolCalls }: PartialChoice, { index, id, function: called }: ToolCallDelta): void {
    if (typeof index !== 'number') return
    const call = toolCalls.get(index) ?? { id: '', name: '', arguments: '', isAnnounced: false }
    toolCalls.set(index, call)
    if (isNonEmptyText(id)) call.id = id
    if (isNonEmptyText(called?.name)) call.name = called.name
    if (isNonEmptyText(called?.arguments)) call.arguments += called.arguments
    if (call.isAnnounced || !call.id || !call.name) return
    call.isAnnounced = true
    this.#callbacks.onToolCallStart?.({ index, id: call.id, name: call.name })
  }
}

function buildChoice(index: number, choice: PartialChoice): ChatCompletionChoice {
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

/** Returns the tool calls in their order, without those that never got an id or a name. */
function finalizeToolCalls({ toolCalls }: PartialChoice): ChatToolCall[] {
  const sortedCalls = [...toolCalls].sort(([indexA], [indexB]) => indexA - indexB).map(([, call]) => call)
  const completeCalls = sortedCalls.filter(({ id, name }) => id && name)
  return completeCalls.map(({ id, name, arguments: callArguments }) => ({
    id,
    type: 'function',
    function: { name, arguments: callArguments },
  }))
}

/** Finds the empty line after the first event. Returns null if the event is still incomplete. */
function getSseBoundary(buffer: string): { start: number; end: number } | null {
  const emptyLine = /\r\n\r\n|\n\n/.exec(buffer)
  return emptyLine && { start: emptyLine.index, end: emptyLine.index + emptyLine[0].length }
}

/** Returns the data of one event, or null if the event has no data, for example because it is a comment. */
function readSseData(event: string): string | null {
  const dataLines = event.split(/\r?\n/).filter((line) => line.startsWith('data:'))
  if (dataLines.length === 0) return null
  const values = dataLines.map((line) => line.slice('data:'.length).trim())
  return values.join('\n').trim()
}

/**
 * Parses the JSON of one event. The error doesn't quote the text, because the message is logged and shown in the chat.
 */
function parseChunk(data: string): ChatCompletionChunk {
  try {
    return JSON.parse(data) ?? {}
  } catch {
    throw createInvalidStreamError('Failed to parse streaming chat chunk')
  }
}

/**
 * Returns the token counts of a response, or undefined if they are incomplete. An impossible number of cached tokens is
 * left out.
 */
export function parseOpenAiUsage(value: unknown): AiUsage | undefined {
  if (typeof value !== 'object' || value === null) return undefined
  const { prompt_tokens, completion_tokens, total_tokens, prompt_tokens_details } = value as AiUsage
  const counts = { prompt_tokens, completion_tokens, total_tokens }
  if (!Object.values(counts).every(Number.isFinite)) return undefined

  const cached_tokens = prompt_tokens_details?.cached_tokens ?? -1
  const isPossible = Number.isInteger(cached_tokens) && cached_tokens >= 0 && cached_tokens <= prompt_tokens
  return isPossible ? { ...counts, prompt_tokens_details: { cached_tokens } } : counts
}

const createInvalidStreamError = (message: string) => markAsCausedByText(new Error(message))

const isNonEmptyText = (value: unknown): value is string => typeof value === 'string' && value !== ''

function getObjects<Item>(value: unknown): Item[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'object' && item !== null) : []
}
