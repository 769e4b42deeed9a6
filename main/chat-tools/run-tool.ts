import { CitationRegistry } from './citation-registry.ts'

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

/** What a caller gives its tools. Without `accessToken` and `proxyUrl` moments are found by their words only. */
export interface JournalToolContext {
  accessToken?: string | (() => Promise<string | null>)
  proxyUrl?: string
  signal?: AbortSignal
  /** Of the request that embeds a query, in milliseconds. */
  timeout?: number
  /** A search method that fails ends the call, where otherwise the other method answers alone. */
  strictRetrieval?: boolean
  /** The lower limits of whoever looks for new threads. */
  retrievalProfile?: 'curator'
  onRetrieval?: (event: RetrievalTelemetryEvent) => void
}

/**
 * Carries out one call of a model and answers the text for it. What goes wrong becomes a text that the model can answer;
 * only what must stop all work with the service is thrown.
 */
export async function runTool(
  { function: { name } }: ToolCall,
  _registry = new CitationRegistry(),
  _context?: JournalToolContext,
): Promise<string> {
  return JSON.stringify({ error: `Unknown tool: ${name}` })
}
