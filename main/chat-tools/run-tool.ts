import { z } from 'zod'
import type { AccessToken } from '#services/ai/chat-types.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { AiTextFailedError, isAiBatchBlockingError } from '#services/ai/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { ToolArgumentError } from './arguments.ts'
import { CitationRegistry } from './citation-registry.ts'
import type { JournalToolName } from './definitions.ts'
import { findMomentsTool, findThreadsTool } from './find-tools.ts'
import { getEntryByDateTool, getMomentTool, getSynthesisTool, getThreadTool } from './get-tools.ts'

const log = createLogger('ChatTools')

export interface ToolCall {
  function: { name: string; arguments?: string | null }
}

export interface RetrievalTelemetryEvent {
  tool: 'find_moments' | 'find_threads'
  retrieval?: 'fts' | 'semantic' | 'hybrid' | 'timeline'
  returnedCount: number
  candidateCount: number
  durationMs: number
}

/**
 * The caller's settings for a tool, and what the tool needs for requests to the AI service. Without this context, a
 * tool searches for moments only by keywords, because a search by meaning has to ask the AI service.
 */
export interface JournalToolContext {
  accessToken: AccessToken
  proxyUrl: string
  signal?: AbortSignal
  /** Milliseconds until the request for the embedding of a search query times out. */
  timeout?: number
  /**
   * If true, the tool fails when one of its search methods fails. Otherwise it returns the results of the other method.
   */
  strictRetrieval?: boolean
  /** Set by the curator, the analysis step that looks for new threads. It gets fewer results than other callers. */
  retrievalProfile?: 'curator'
  onRetrieval?: (event: RetrievalTelemetryEvent) => void
}

type Tool = (
  rawArguments: unknown,
  sources: CitationRegistry,
  context?: JournalToolContext,
) => string | object | Promise<string | object>

const TOOLS: Record<JournalToolName, Tool> = {
  get_entry_by_date: getEntryByDateTool,
  get_thread: getThreadTool,
  get_moment: getMomentTool,
  find_moments: findMomentsTool,
  find_threads: findThreadsTool,
  get_synthesis: getSynthesisTool,
}

/** Error results begin with this text if the model can correct its call and try again. */
export const INVALID_ARGUMENTS_PREFIX = 'Invalid arguments: '

/**
 * Runs the tool that a model has called. Returns the text that the model receives as the result.
 *
 * If the tool fails, this text contains the error message, and the model can try something else. Only errors that end
 * the caller's work are thrown: a rate limit of the AI service, and `AiTextFailedError`.
 */
export async function runTool(
  call: ToolCall,
  sources = new CitationRegistry(),
  context?: JournalToolContext,
): Promise<string> {
  const { name } = call.function
  const tool = Object.hasOwn(TOOLS, name) && TOOLS[name as JournalToolName]
  if (!tool) return errorResult(`Unknown tool: ${name}`)
  const parsed = parseArgs(call.function.arguments)
  if ('error' in parsed) return errorResult(`Could not parse arguments: ${parsed.error}`)

  const startedAt = performance.now()
  try {
    const result = await tool(parsed.value, sources, context)
    return typeof result === 'string' ? result : JSON.stringify(result)
  } catch (error) {
    if (isAiBatchBlockingError(error) || error instanceof AiTextFailedError) throw error
    const argumentIssues = describeArgumentIssues(error)
    if (argumentIssues !== null) return errorResult(INVALID_ARGUMENTS_PREFIX + argumentIssues)
    const durationMs = Math.round(performance.now() - startedAt)
    const details = { tool: name, durationMs, ...getAiErrorDiagnostics(error) }
    log.warn('AI memory tool failed; the model will receive an error result', details)
    return errorResult(`Tool failed: ${getErrorMessage(error, 'unknown error')}`)
  }
}

const errorResult = (error: string) => JSON.stringify({ error })

function parseArgs(json: string | null | undefined): { value: object } | { error: string } {
  try {
    const value: unknown = json?.trim() ? JSON.parse(json) : {}
    const isObject = typeof value === 'object' && value !== null && !Array.isArray(value)
    return isObject ? { value } : { error: 'arguments must be a JSON object' }
  } catch (error) {
    return { error: `invalid JSON: ${getErrorMessage(error)}` }
  }
}

/** Describes what is wrong with the arguments of a tool call. Returns null if the error has another cause. */
function describeArgumentIssues(error: unknown): string | null {
  if (error instanceof z.ZodError) return error.issues.map(formatIssue).join('; ')
  return error instanceof ToolArgumentError ? error.message : null
}

const formatIssue = ({ path, message }: z.core.$ZodIssue) => `${path.join('.') || '<root>'}: ${message}`
