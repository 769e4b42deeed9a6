/**
 * Requests responses that a program can read: a JSON object that matches a schema, or the tool calls that a model wants
 * to make. A response that is invalid, or that the caller's `validate` rejects, counts as a failed request. Background
 * work then tries it once more.
 */

import { z } from 'zod'
import { createLogger } from '../logging/logger.ts'
import { retryAnalysisRequest } from './analysis-policy.ts'
import { callChatCompletion } from './chat-completion.ts'
import type {
  AiRequestOptions,
  ChatCompletionChoice,
  ChatCompletionRequest,
  ChatCompletionResponse,
  ChatMessage,
  ChatTool,
  ChatToolCall,
} from './chat-types.ts'
import { attachAiRequestDiagnostics, getAiErrorDiagnostics } from './diagnostics.ts'
import { prepareStructuredOutputSchema } from './output-schema.ts'
import { markErrorsAsCausedByText, parseResponseJson } from './response-parsing.ts'

const log = createLogger('AIRequest')

/**
 * Asks a chat model for a JSON object that matches the schema. `validate` can reject the object by throwing an error.
 */
export function generateObject<Schema extends z.ZodType>(
  messages: ChatMessage[],
  outputSchema: Schema,
  schemaName: string,
  options: AiRequestOptions,
  validate?: (value: z.output<Schema>) => void,
): Promise<z.output<Schema>> {
  return generateAndConvertObject(messages, outputSchema, schemaName, options, (value) => {
    validate?.(value)
    return value
  })
}

/**
 * Asks a chat model for a JSON object that matches the schema, and returns what `convert` makes of it. `convert` can
 * reject the object by throwing an error.
 */
export async function generateAndConvertObject<Schema extends z.ZodType, Result>(
  messages: ChatMessage[],
  outputSchema: Schema,
  schemaName: string,
  options: AiRequestOptions,
  convert: (value: z.output<Schema>) => Result,
): Promise<Result> {
  const schema = prepareStructuredOutputSchema(z.toJSONSchema(outputSchema, { target: 'draft-7', reused: 'inline' }))
  const request: ChatCompletionRequest = {
    model: options.model,
    reasoning_effort: options.reasoning_effort,
    messages,
    response_format: { type: 'json_schema', json_schema: { name: schemaName, schema, strict: true } },
  }
  return retryAnalysisRequest(async () => {
    const response = await callChatCompletion(request, options)
    return markErrorsAsCausedByText(() => {
      const result = convert(validateStructuredOutput({ outputSchema, response, schemaName }))
      attachAiRequestDiagnostics(result, getAiErrorDiagnostics(response))
      return result
    })
  }, options.signal)
}

export interface ToolCallResult {
  content: string
  reasoningContent?: string
  finishReason?: string | null
  toolCalls: ChatToolCall[]
}

/**
 * Offers tools to a chat model and returns the tool calls that it wants to make. `validate` can reject them by throwing
 * an error.
 */
export async function generateToolCall(options: {
  messages: ChatMessage[]
  tools: ChatTool[]
  llm: AiRequestOptions
  validate?: (result: { toolCalls: ChatToolCall[] }) => void
}): Promise<ToolCallResult> {
  const { messages, tools, llm, validate } = options
  const request = { model: llm.model, reasoning_effort: llm.reasoning_effort, messages, tools }
  return retryAnalysisRequest(async () => {
    const response = await callChatCompletion(request, { ...llm, streaming: false })
    return markErrorsAsCausedByText(() => {
      const choice = response.choices?.[0]
      if (!choice) throw new Error('LLM did not return a tool-completion choice')
      const result = toToolCallResult(choice)
      validate?.({ toolCalls: result.toolCalls })
      return result
    })
  }, llm.signal)
}

function toToolCallResult({ message = {}, finish_reason }: ChatCompletionChoice): ToolCallResult {
  const reasoningContent = message.reasoning_content ?? message.reasoning
  return {
    content: message.content ?? '',
    ...(reasoningContent && { reasoningContent }),
    finishReason: finish_reason,
    toolCalls: message.tool_calls ?? [],
  }
}

/** A response that can't be used. `failureKind` says why in the log. */
class UnusableResponseError extends Error {
  constructor(
    readonly failureKind: string,
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause })
  }
}

/** Returns the object in the response. Throws an error if the response is incomplete or doesn't match the schema. */
export function validateStructuredOutput<Schema extends z.ZodType>(options: {
  outputSchema: Schema
  response: ChatCompletionResponse
  schemaName: string
}): z.output<Schema> {
  const { outputSchema, response, schemaName } = options
  try {
    const metadata = describeResponse(response)
    const value = parseContent(getCompleteContent(response, metadata), metadata)
    const { success, data, error } = outputSchema.safeParse(value)
    if (success) return data
    const issues = `${error.issues.length} validation issues`
    const message = `LLM response did not match the ${schemaName} schema (${metadata}; ${issues})`
    throw new UnusableResponseError('schema validation failure', message, error)
  } catch (error) {
    if (error instanceof UnusableResponseError) {
      logStructuredOutputFailure(response, schemaName, error)
      attachAiRequestDiagnostics(error, { ...getAiErrorDiagnostics(response), failurePhase: 'output_validation' })
    }
    throw error
  }
}

function getCompleteContent({ choices }: ChatCompletionResponse, metadata: string): string {
  const choice = choices?.[0]
  if (!choice) throw new UnusableResponseError('missing_choice', 'LLM did not return a completion choice')
  const { message, finish_reason } = choice
  if (message?.refusal) throw new UnusableResponseError('refusal', `LLM refused structured output (${metadata})`)
  if (!message?.content) {
    const errorMessage = `LLM did not return structured output content (${metadata})`
    throw new UnusableResponseError('missing_content', errorMessage)
  }
  if (finish_reason !== 'stop') {
    const failureKind = `completion ended with finish_reason=${finish_reason ?? 'missing'}`
    throw new UnusableResponseError(failureKind, `Incomplete structured output (${metadata})`)
  }
  return message.content
}

function parseContent(content: string, metadata: string): unknown {
  try {
    return parseResponseJson(stripMarkdownFences(content))
  } catch (error) {
    const details = `${content.length} characters; ${metadata}`
    const errorName = error instanceof Error ? error.name : 'parse_error'
    const message = `Failed to parse LLM response as JSON (${details}): ${errorName}`
    throw new UnusableResponseError('JSON parse failure', message, error)
  }
}

function logStructuredOutputFailure(
  response: ChatCompletionResponse,
  schemaName: string,
  { failureKind, cause }: UnusableResponseError,
): void {
  const choice = response.choices?.[0]
  log.error('ai.output.validation_failed', {
    ...getAiErrorDiagnostics(response),
    ...(cause !== undefined && getAiErrorDiagnostics(cause)),
    schemaName,
    failureKind,
    outputCharacters: choice?.message?.content?.length ?? 0,
    finishReason: choice?.finish_reason,
    promptTokens: response.usage?.prompt_tokens,
    completionTokens: response.usage?.completion_tokens,
  })
}

/** Returns the metadata of a response for an error message. It contains no text of the response. */
function describeResponse({ id, model, choices, usage }: ChatCompletionResponse): string {
  const tokens = usage
    ? `prompt_tokens=${usage.prompt_tokens} completion_tokens=${usage.completion_tokens} total_tokens=${usage.total_tokens}`
    : 'token_usage=missing'
  const finishReason = choices?.[0]?.finish_reason || 'missing'
  return `response_id=${id || 'missing'} model=${model || 'missing'} finish_reason=${finishReason} ${tokens}`
}

/** Removes a Markdown code fence around the text. Some models add one, although they were asked for plain JSON. */
export function stripMarkdownFences(text: string): string {
  const trimmed = text.trim()
  if (!trimmed.startsWith('```')) return trimmed
  const withoutOpeningFence = trimmed.replace(/^```(?:json)?\s*/, '')
  const withoutFences = withoutOpeningFence.replace(/\s*```$/, '')
  return withoutFences.trim()
}
