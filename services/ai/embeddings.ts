/** Turns texts into embedding vectors, so that a search finds moments by their meaning, and not only by their words. */

import { randomUUID } from 'node:crypto'
import { MODEL_FOR } from '#shared/models.ts'
import { retryAnalysisRequest } from './analysis-policy.ts'
import type { AccessToken, AiUsageEvent } from './chat-types.ts'
import { ensureAiProviderResponseOk } from './diagnostics.ts'
import { parseOpenAiUsage } from './event-stream.ts'
import { parseResponseJson } from './response-parsing.ts'
import { postToTinfoilProxy, TINFOIL_PROXY_PATHS } from './transport.ts'

export const MOMENT_EMBEDDING_MODEL = MODEL_FOR.searchVectors
export const MOMENT_EMBEDDING_DIMENSIONS = 768
export const MOMENT_EMBEDDING_BATCH_SIZE = 32

const DEFAULT_TIMEOUT_MS = 60_000

export interface EmbeddingOptions {
  accessToken: AccessToken
  proxyUrl: string
  timeout?: number
  signal?: AbortSignal
  onUsage?: (event: AiUsageEvent) => void
}

/**
 * Returns the text of a moment for the embedding model. The model was trained to expect the prefix "search_document:"
 * for stored texts, and "search_query:" for search terms.
 */
export function formatMomentEmbeddingDocument(name: string | null, summary: string | null): string {
  return `search_document: ${name?.trim() ?? ''}\n${summary?.trim() ?? ''}`
}

export function formatMomentEmbeddingQuery(query: string): string {
  return `search_query: ${query.trim()}`
}

/**
 * Returns one normalized vector for each text, in the same order. Accepts at most `MOMENT_EMBEDDING_BATCH_SIZE` texts.
 */
export async function createEmbeddings(inputs: string[], options: EmbeddingOptions): Promise<number[][]> {
  if (inputs.length === 0) return []
  if (inputs.length > MOMENT_EMBEDDING_BATCH_SIZE) {
    throw new Error(`Embedding batch cannot exceed ${MOMENT_EMBEDDING_BATCH_SIZE} inputs`)
  }
  return retryAnalysisRequest(() => requestEmbeddings(inputs, options), options.signal)
}

async function requestEmbeddings(inputs: string[], options: EmbeddingOptions): Promise<number[][]> {
  const model = MOMENT_EMBEDDING_MODEL
  const requestId = randomUUID()
  const startedAt = performance.now()
  const response = await postToTinfoilProxy({
    ...options,
    path: TINFOIL_PROXY_PATHS.EMBEDDINGS,
    model,
    body: JSON.stringify({ model, input: inputs, encoding_format: 'float' }),
    requestId,
    timeout: options.timeout ?? DEFAULT_TIMEOUT_MS,
  })
  await ensureAiProviderResponseOk({ provider: 'tinfoil', response, requestId })
  const { data, usage } = (parseResponseJson(await response.text()) ?? {}) as { data?: unknown; usage?: unknown }
  options.onUsage?.({ requestId, model, durationMs: performance.now() - startedAt, usage: parseUsage(usage) })
  return parseVectors(data, inputs.length)
}

/** Returns the vectors in the order of the request. The response may list them in any order, each with its index. */
function parseVectors(data: unknown, count: number): number[][] {
  if (!Array.isArray(data) || data.length !== count) {
    throw new Error('Embedding response count does not match request count')
  }
  const vectors: number[][] = []
  for (const item of data) {
    const { index, embedding } = (item ?? {}) as { index?: unknown; embedding?: unknown }
    if (!isValidIndex(index, count)) throw new Error('Embedding response contains an invalid index')
    if (vectors[index]) throw new Error('Embedding response contains a duplicate index')
    if (!Array.isArray(embedding)) throw new Error('Embedding response is missing a vector')
    vectors[index] = normalizeEmbedding(embedding)
  }
  return vectors
}

function isValidIndex(value: unknown, count: number): value is number {
  return Number.isInteger(value) && Number(value) >= 0 && Number(value) < count
}

/** Scales a vector to length 1. The dot product of two such vectors then tells how similar they are. */
export function normalizeEmbedding(values: number[]): number[] {
  if (values.length !== MOMENT_EMBEDDING_DIMENSIONS) {
    throw new Error(`Expected ${MOMENT_EMBEDDING_DIMENSIONS} embedding dimensions, received ${values.length}`)
  }
  if (!values.every(Number.isFinite)) throw new Error('Embedding contains a non-finite value')
  const norm = Math.sqrt(values.reduce((sum, value) => sum + value * value, 0))
  if (!Number.isFinite(norm) || norm === 0) throw new Error('Embedding has zero or invalid norm')
  return values.map((value) => value / norm)
}

function parseUsage(usage: unknown) {
  const { prompt_tokens, total_tokens = prompt_tokens } = (usage ?? {}) as Record<string, unknown>
  return parseOpenAiUsage({ prompt_tokens, total_tokens, completion_tokens: 0 }) ?? null
}
