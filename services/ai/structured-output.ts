/**
 * Answers that a program reads: one JSON object of a given form, or the tools that a model wants to use. An answer that can't
 * be used counts as a failed request, the caller's own check included, so background work asks for it once more.
 */

import { z } from 'zod'
import { createLogger } from '../logging/logger.ts'
import { retryAnalysisRequest } from './analysis-policy.ts'
import { parseAnswer, readAnswer } from './answers.ts'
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

const log = createLogger('AIRequest')

/** Asks for one JSON object of the given form. `validate` may refuse it by throwing. */
export async function generateObject<Schema extends z.ZodType>(
  messages: ChatMessage[],
  outputSchema: Schema,
  schemaName: string,
  options: AiRequestOptions,
  validate?: (value: z.output<Schema>) => void,
): Promise<z.output<Schema>> {
  const schema = prepareStructuredOutputSchema(z.toJSONSchema(outputSchema, { target: 'draft-7', reused: 'inline' }))
  const request: ChatCompletionRequest = {
    model: options.model,
    reasoning_effort: options.reasoning_effort,
    messages,
    response_format: { type: 'json_schema', json_schema: { name: schemaName, schema, strict: true } },
  }
  return retryAnalysisRequest(async () => {
    const response = await callChatCompletion(request, options)
    return readAnswer(() => {
      const value = validateStructuredOutput({ outputSchema, response, schemaName })
      validate?.(value)
      attachAiRequestDiagnostics(value, getAiErrorDiagnostics(response))
      return value
    })
  }, options.signal)
}

export interface ToolCallResult {
  content: string
  reasoningContent?: string
  finishReason?: string | null
  toolCalls: ChatToolCall[]
}

/** Offers tools, and answers which of them the model wants to use. `validate` may refuse them by throwing. */
export async function generateToolCall(call: {
  messages: ChatMessage[]
  tools: ChatTool[]
  llm: AiRequestOptions
  validate?: (result: { toolCalls: ChatToolCall[] }) => void
}): Promise<ToolCallResult> {
  const { messages, tools, llm, validate } = call
  const request = { model: llm.model, reasoning_effort: llm.reasoning_effort, messages, tools }
  return retryAnalysisRequest(async () => {
    const response = await callChatCompletion(request, { ...llm, streaming: false })
    return readAnswer(() => {
      const choice = response.choices?.[0]
      if (!choice) throw new Error('LLM did not return a tool-completion choice')
      const result = readToolCalls(choice)
      validate?.({ toolCalls: result.toolCalls })
      return result
    })
  }, llm.signal)
}

function readToolCalls({ message = {}, finish_reason }: ChatCompletionChoice): ToolCallResult {
  const reasoningContent = message.reasoning_content ?? message.reasoning
  return {
    content: message.content ?? '',
    ...(reasoningContent && { reasoningContent }),
    finishReason: finish_reason,
    toolCalls: message.tool_calls ?? [],
  }
}

export function validateStructuredOutput<Schema extends z.ZodType>(answer: {
  outputSchema: Schema
  response: ChatCompletionResponse
  schemaName: string
}): z.output<Schema> {
  const { outputSchema, response, schemaName } = answer
  const choice = response.choices?.[0]
  const content = choice?.message?.content
  const metadata = describe(response)
  const refuse = (failureKind: string, message: string, cause?: unknown) => {
    const known = getAiErrorDiagnostics(response)
    log.error('ai.output.validation_failed', {
      ...known,
      ...(cause !== undefined && getAiErrorDiagnostics(cause)),
      schemaName,
      failureKind,
      outputCharacters: content?.length ?? 0,
      finishReason: choice?.finish_reason,
      promptTokens: response.usage?.prompt_tokens,
      completionTokens: response.usage?.completion_tokens,
    })
    const error = new Error(message, { cause })
    attachAiRequestDiagnostics(error, { ...known, failurePhase: 'output_validation' })
    return error
  }

  if (!choice) throw refuse('missing_choice', 'LLM did not return a completion choice')
  if (choice.message?.refusal) throw refuse('refusal', `LLM refused structured output (${metadata})`)
  if (!content) throw refuse('missing_content', `LLM did not return structured output content (${metadata})`)
  if (choice.finish_reason !== 'stop') {
    const kind = `completion ended with finish_reason=${choice.finish_reason ?? 'missing'}`
    throw refuse(kind, `Incomplete structured output (${metadata})`)
  }

  let value: unknown
  try {
    value = parseAnswer(stripMarkdownFences(content))
  } catch (error) {
    const what = `${content.length} characters; ${metadata}`
    const name = error instanceof Error ? error.name : 'parse_error'
    throw refuse('JSON parse failure', `Failed to parse LLM response as JSON (${what}): ${name}`, error)
  }
  const { success, data, error } = outputSchema.safeParse(value)
  if (success) return data
  const issues = `${error.issues.length} validation issues`
  const message = `LLM response did not match the ${schemaName} schema (${metadata}; ${issues})`
  throw refuse('schema validation failure', message, error)
}

function describe({ id, model, choices, usage }: ChatCompletionResponse): string {
  const tokens = usage
    ? `prompt_tokens=${usage.prompt_tokens} completion_tokens=${usage.completion_tokens} total_tokens=${usage.total_tokens}`
    : 'token_usage=missing'
  const finishReason = choices?.[0]?.finish_reason
  return `response_id=${id || 'missing'} model=${model || 'missing'} finish_reason=${finishReason || 'missing'} ${tokens}`
}

/** Some models put their JSON into a code block all the same. */
export function stripMarkdownFences(text: string): string {
  const trimmed = text.trim()
  if (!trimmed.startsWith('```')) return trimmed
  return trimmed
    .replace(/^```(?:json)?\s*/, '')
    .replace(/\s*```$/, '')
    .trim()
}
