import { createHash, randomUUID } from 'node:crypto'
import type { ChatToolCall } from '#services/ai/chat-types.ts'
import type { ChatBody } from './requests.ts'

/** The service's answer in a chat. It can be sent as a single response or as a stream of events. */
export interface Completion {
  /** The model's thoughts. They are only sent in a stream, before the content. */
  reasoning?: string
  content: string
  toolCalls?: ChatToolCall[]
  finishReason?: string
}

export const isCompletion = (answer: object): answer is Completion => 'content' in answer

/** Milliseconds between two events of a stream, so that the user sees the reply grow. */
const EVENT_INTERVAL_MS = 20
const MIN_WORDS_PER_EVENT = 3
/**
 * Maximum number of events for the text of an answer. Without this limit, it would take half a minute to send a
 * chapter.
 */
const MAX_TEXT_EVENTS = 80

export function createToolCall(name: string, args: Record<string, unknown>): ChatToolCall {
  const argumentsJson = JSON.stringify(args)
  const id = createHash('sha256')
    .update(name + argumentsJson)
    .digest('hex')
    .slice(0, 12)
  return { id: `call_${id}`, type: 'function', function: { name, arguments: argumentsJson } }
}

export function completionBody(request: ChatBody, completion: Completion) {
  const { content, toolCalls } = completion
  return {
    id: `chatcmpl-${randomUUID()}`,
    object: 'chat.completion',
    created: Math.floor(Date.now() / 1000),
    model: request.model,
    choices: [
      {
        index: 0,
        message: { role: 'assistant', content, ...(toolCalls && { tool_calls: toolCalls }) },
        finish_reason: finishReasonOf(completion),
      },
    ],
    usage: estimateUsage(request, completion),
  }
}

export interface StreamEvent {
  text: string
  waitMs: number
}

export const singleEvent = (body: unknown): StreamEvent[] => [
  { text: typeof body === 'string' ? body : JSON.stringify(body), waitMs: 0 },
]

export function* completionEvents(request: ChatBody, completion: Completion, sendsDone = true): Generator<StreamEvent> {
  const commonFields = {
    id: `chatcmpl-${randomUUID()}`,
    object: 'chat.completion.chunk',
    created: Math.floor(Date.now() / 1000),
    model: request.model,
  }
  const createEvent = (delta: object, finishReason: string | null = null, waitMs = EVENT_INTERVAL_MS): StreamEvent => ({
    text: `data: ${JSON.stringify({ ...commonFields, choices: [{ index: 0, delta, finish_reason: finishReason }] })}\n\n`,
    waitMs,
  })

  yield createEvent({ role: 'assistant', content: '' }, null, 0)
  if (completion.reasoning) yield createEvent({ reasoning_content: completion.reasoning })
  for (const content of splitIntoWordGroups(completion.content)) yield createEvent({ content })
  for (const [index, call] of (completion.toolCalls ?? []).entries()) {
    const { name, arguments: args } = call.function
    yield createEvent({ tool_calls: [{ index, id: call.id, type: 'function', function: { name, arguments: '' } }] })
    yield createEvent({ tool_calls: [{ index, function: { arguments: args } }] })
  }
  yield createEvent({}, finishReasonOf(completion), 0)
  if (request.stream_options?.include_usage) {
    const usage = { ...commonFields, choices: [], usage: estimateUsage(request, completion) }
    yield { text: `data: ${JSON.stringify(usage)}\n\n`, waitMs: 0 }
  }
  if (sendsDone) yield { text: 'data: [DONE]\n\n', waitMs: 0 }
}

/**
 * Splits a text into groups of a few words, with the white space around them. Joined, the groups are the original text.
 */
function splitIntoWordGroups(text: string): string[] {
  const words = text.match(/\s*\S+\s*/g) ?? []
  const groupSize = Math.max(MIN_WORDS_PER_EVENT, Math.ceil(words.length / MAX_TEXT_EVENTS))
  const groups: string[] = []
  for (let start = 0; start < words.length; start += groupSize)
    groups.push(words.slice(start, start + groupSize).join(''))
  return groups
}

const finishReasonOf = ({ finishReason, toolCalls }: Completion) =>
  finishReason ?? (toolCalls?.length ? 'tool_calls' : 'stop')

/**
 * Estimates the number of tokens in a text, at four characters per token. Nobody pays for them, so this is exact
 * enough.
 */
export const estimateTokens = (text: string) => Math.ceil(text.length / 4)

function estimateUsage({ messages }: ChatBody, { content, toolCalls = [] }: Completion) {
  const promptTokens = estimateTokens(JSON.stringify(messages))
  const completionTokens = estimateTokens(content + JSON.stringify(toolCalls))
  return {
    prompt_tokens: promptTokens,
    completion_tokens: completionTokens,
    total_tokens: promptTokens + completionTokens,
  }
}
