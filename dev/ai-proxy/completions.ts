import { createHash, randomUUID } from 'node:crypto'
import type { ChatToolCall } from '#services/ai/chat-types.ts'
import type { ChatBody } from './kinds.ts'

/** What the service says in a chat, and the two forms in which it goes out: at once, or as events. */
export interface Completion {
  /** What it thinks before it says anything. */
  reasoning?: string
  content: string
  toolCalls?: ChatToolCall[]
  finishReason?: string
}

export const isCompletion = (answer: object): answer is Completion => 'content' in answer

/** Between two events of a stream, so that a reply is seen to grow. */
const EVENT_MS = 20
const WORDS_IN_EVENT = 3
/** A chapter would take half a minute otherwise. */
const MOST_EVENTS = 80

export function callTool(name: string, args: Record<string, unknown>): ChatToolCall {
  const written = JSON.stringify(args)
  const id = createHash('sha256')
    .update(name + written)
    .digest('hex')
    .slice(0, 12)
  return { id: `call_${id}`, type: 'function', function: { name, arguments: written } }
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
        finish_reason: finishReason(completion),
      },
    ],
    usage: usageOf(request, completion),
  }
}

export interface StreamEvent {
  text: string
  waitMs: number
}

export function* completionEvents(request: ChatBody, completion: Completion, isDone = true): Generator<StreamEvent> {
  const head = {
    id: `chatcmpl-${randomUUID()}`,
    object: 'chat.completion.chunk',
    created: Math.floor(Date.now() / 1000),
    model: request.model,
  }
  const event = (delta: object, finish: string | null = null, waitMs = EVENT_MS): StreamEvent => ({
    text: `data: ${JSON.stringify({ ...head, choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`,
    waitMs,
  })

  yield event({ role: 'assistant', content: '' }, null, 0)
  if (completion.reasoning) yield event({ reasoning_content: completion.reasoning })
  for (const content of fewWordsEach(completion.content)) yield event({ content })
  for (const [index, call] of (completion.toolCalls ?? []).entries()) {
    const { name, arguments: args } = call.function
    yield event({ tool_calls: [{ index, id: call.id, type: 'function', function: { name, arguments: '' } }] })
    yield event({ tool_calls: [{ index, function: { arguments: args } }] })
  }
  yield event({}, finishReason(completion), 0)
  if (request.stream_options?.include_usage) {
    const usage = { ...head, choices: [], usage: usageOf(request, completion) }
    yield { text: `data: ${JSON.stringify(usage)}\n\n`, waitMs: 0 }
  }
  if (isDone) yield { text: 'data: [DONE]\n\n', waitMs: 0 }
}

/** Together they are the text again, white space included. */
function fewWordsEach(text: string): string[] {
  const words = text.match(/\s*\S+\s*/g) ?? []
  const size = Math.max(WORDS_IN_EVENT, Math.ceil(words.length / MOST_EVENTS))
  const pieces: string[] = []
  for (let at = 0; at < words.length; at += size) pieces.push(words.slice(at, at + size).join(''))
  return pieces
}

const finishReason = ({ finishReason, toolCalls }: Completion) =>
  finishReason ?? (toolCalls?.length ? 'tool_calls' : 'stop')

/** Rough, as nobody pays for it: some four letters make a token. */
export const tokensOf = (text: string) => Math.ceil(text.length / 4)

function usageOf({ messages }: ChatBody, { content, toolCalls = [] }: Completion) {
  const prompt = tokensOf(JSON.stringify(messages))
  const answer = tokensOf(content + JSON.stringify(toolCalls))
  return { prompt_tokens: prompt, completion_tokens: answer, total_tokens: prompt + answer }
}
