import type { AccessToken, AiUsageEvent } from './chat-types.ts'

export const MOMENT_EMBEDDING_MODEL = 'nomic-embed-text'
export const MOMENT_EMBEDDING_DIMENSIONS = 768
export const MOMENT_EMBEDDING_BATCH_SIZE = 32

/** The model was taught to tell what is searched from what is asked by these first words. */
export function formatMomentEmbeddingDocument(name: string | null, summary: string | null): string {
  return `search_document: ${name?.trim() ?? ''}\n${summary?.trim() ?? ''}`
}

export function formatMomentEmbeddingQuery(query: string): string {
  return `search_query: ${query.trim()}`
}

/** One vector of unit length for each text, in their order; at most `MOMENT_EMBEDDING_BATCH_SIZE` at once. */
export async function createEmbeddings(
  _inputs: string[],
  _options: {
    accessToken: AccessToken
    proxyUrl: string
    timeout?: number
    signal?: AbortSignal
    onUsage?: (event: AiUsageEvent) => void
  },
): Promise<number[][]> {
  throw new Error('The AI client is not connected yet')
}
