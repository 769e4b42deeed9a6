import { z } from 'zod'
import type { AccessToken } from '#services/ai/chat-types.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { AiTextFailedError, isAiBatchBlockingError } from '#services/ai/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import { errorText } from '#shared/error-text.ts'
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

/** What a caller gives its tools. Without any, moments are found by their words only. */
export interface JournalToolContext {
  accessToken: AccessToken
  proxyUrl: string
  signal?: AbortSignal
  /** Of the request that embeds a query, in milliseconds. */
  timeout?: number
  /** A search method that fails ends the call, where otherwise the other method answers alone. */
  strictRetrieval?: boolean
  /** The lower limits of whoever looks for new threads. */
  retrievalProfile?: 'curator'
  onRetrieval?: (event: RetrievalTelemetryEvent) => void
}

type Tool = (
  given: unknown,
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

/** How the answer to a call begins that the model can mend by itself. */
export const INVALID_ARGUMENTS = 'Invalid arguments: '

/**
 * Carries out one call of a model and answers the text for it. What goes wrong becomes an `error` that the model reads; only
 * what must stop all work with the service, or this one, is thrown.
 */
export async function runTool(
  call: ToolCall,
  sources = new CitationRegistry(),
  context?: JournalToolContext,
): Promise<string> {
  const { name } = call.function
  const run = Object.hasOwn(TOOLS, name) && TOOLS[name as JournalToolName]
  if (!run) return refuse(`Unknown tool: ${name}`)
  const given = parseArguments(call.function.arguments)
  if ('error' in given) return refuse(`Could not parse arguments: ${given.error}`)

  const startedAt = performance.now()
  try {
    const result = await run(given.value, sources, context)
    return typeof result === 'string' ? result : JSON.stringify(result)
  } catch (error) {
    if (isAiBatchBlockingError(error) || error instanceof AiTextFailedError) throw error
    if (error instanceof z.ZodError) return refuse(INVALID_ARGUMENTS + error.issues.map(issueText).join('; '))
    if (error instanceof ToolArgumentError) return refuse(INVALID_ARGUMENTS + error.message)
    const durationMs = Math.round(performance.now() - startedAt)
    const details = { tool: name, durationMs, ...getAiErrorDiagnostics(error) }
    log.warn('AI memory tool failed; the model will receive an error result', details)
    return refuse(`Tool failed: ${errorText(error, 'unknown error')}`)
  }
}

const refuse = (error: string) => JSON.stringify({ error })

function parseArguments(text: string | null | undefined): { value: object } | { error: string } {
  try {
    const value: unknown = text?.trim() ? JSON.parse(text) : {}
    const isObject = typeof value === 'object' && value !== null && !Array.isArray(value)
    return isObject ? { value } : { error: 'arguments must be a JSON object' }
  } catch (error) {
    return { error: `invalid JSON: ${errorText(error)}` }
  }
}

const issueText = ({ path, message }: z.core.$ZodIssue) => `${path.join('.') || '<root>'}: ${message}`
