/**
 * Counts the tokens that the catalog of threads needs in a request, and shortens a catalog that is too long. In a long
 * journal, the complete catalog has hundreds of thousands of tokens. Counting them again for every moment would be
 * slow, so the number of tokens of each thread is cached.
 */

import { countTextTokens, getTokenUpperBound, yieldToEventLoop } from '#services/ai/token-count.ts'
import { loadTokenizer } from '#services/ai/tokenizer.ts'
import { getDatabase } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { type CatalogThread, getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'

const MAX_CATALOG_TOKENS = 50_000

/**
 * The number of tokens of a thread with all its fields (`whole`), and of its name and type alone (`outline`). Both are
 * counted when first needed.
 */
interface ThreadTokens {
  thread: CatalogThread
  whole?: number
  outline?: number
}

/** The cache contains text of the journal. The weak map frees it after the database connection was closed. */
const tokensByConnection = new WeakMap<Connection, Map<string, ThreadTokens>>()

/** Returns how many tokens a thread needs in a request. With `outline`, only its name and type are counted. */
export function countThreadTokens(thread: CatalogThread, part: 'whole' | 'outline' = 'whole'): number {
  const cachedTokens = getOrCreateCachedTokens(thread)
  const sentThread = part === 'whole' ? thread : toOutline(thread)
  cachedTokens[part] ??= countTextTokens(serializeForRequest(sentThread))
  return cachedTokens[part]
}

/**
 * Returns the text of a thread or a moment exactly as a request contains it. The object is converted to JSON twice,
 * because it is sent as JSON inside a message, and the message is itself a string in the JSON of the request.
 */
export function serializeForRequest(value: object): string {
  const messageText = JSON.stringify(value)
  return JSON.stringify(messageText)
}

/**
 * Returns the object in which the token counts of a thread are cached. It has no counts yet if the thread is new or has
 * changed.
 */
function getOrCreateCachedTokens(thread: CatalogThread): ThreadTokens {
  const connection = getDatabase()
  const tokensByThread = tokensByConnection.get(connection) ?? new Map<string, ThreadTokens>()
  tokensByConnection.set(connection, tokensByThread)
  const cachedTokens = tokensByThread.get(thread.id)
  if (cachedTokens && hasSameThreadContent(cachedTokens.thread, thread)) return cachedTokens
  const newTokens: ThreadTokens = { thread }
  tokensByThread.set(thread.id, newTokens)
  return newTokens
}

let caching: Promise<void> | null = null

/**
 * Counts the tokens of all threads in advance, with pauses for other work. In a long journal, counting all of them when
 * a request needs them would block the main process for too long.
 */
export function cacheCatalogTokens(): Promise<void> {
  caching ??= cacheThreadTokenCounts().finally(() => {
    caching = null
  })
  return caching
}

async function cacheThreadTokenCounts() {
  const catalog = getAnalysisThreadContext()
  if (doesCatalogSurelyFit(catalog, MAX_CATALOG_TOKENS)) return
  await loadTokenizer()
  for (const thread of catalog) {
    await yieldToEventLoop()
    countThreadTokens(thread, 'outline')
    countThreadTokens(thread)
  }
}

function hasSameThreadContent(thread: CatalogThread, otherThread: CatalogThread): boolean {
  return (
    thread.summary === otherThread.summary &&
    thread.name === otherThread.name &&
    thread.type === otherThread.type &&
    JSON.stringify(thread.evidence) === JSON.stringify(otherThread.evidence)
  )
}

const toOutline = ({ name, type }: CatalogThread) => ({ name, type })

/** A thread of the catalog. If the catalog is shortened, only `name` and `type` are certain to be present. */
export type OutlinedThread = Pick<CatalogThread, 'name' | 'type'> & Partial<CatalogThread>

/**
 * Shortens the catalog to `MAX_CATALOG_TOKENS`. The threads that changed last keep all their fields, the others only
 * their name and type.
 */
export function shortenCatalog(catalog: CatalogThread[]): { threads: OutlinedThread[]; tokens: number } {
  const tokenUpperBound = getCatalogTokenUpperBound(catalog, MAX_CATALOG_TOKENS)
  if (tokenUpperBound <= MAX_CATALOG_TOKENS) return { threads: catalog, tokens: tokenUpperBound }
  let tokens = catalog.reduce((sum, thread) => sum + countThreadTokens(thread, 'outline'), 0)
  const completeThreads: CatalogThread[] = []
  for (const thread of catalog) {
    const extraTokens = countThreadTokens(thread) - countThreadTokens(thread, 'outline')
    if (tokens + extraTokens > MAX_CATALOG_TOKENS) break
    tokens += extraTokens
    completeThreads.push(thread)
  }
  const outlinedThreads = catalog.slice(completeThreads.length).map(toOutline)
  return { threads: [...completeThreads, ...outlinedThreads], tokens }
}

/**
 * Returns true if the catalog certainly has at most this many tokens. If the result is false, the catalog may still
 * fit, so its tokens must be counted.
 */
export function doesCatalogSurelyFit(catalog: CatalogThread[], tokenLimit: number): boolean {
  return getCatalogTokenUpperBound(catalog, tokenLimit) <= tokenLimit
}

/**
 * Returns an upper bound for the number of tokens in the catalog, which is much faster than counting them. The real
 * number can be lower. The function stops adding up threads when the bound exceeds `tokenLimit`, because its exact
 * value doesn't matter then.
 */
function getCatalogTokenUpperBound(catalog: CatalogThread[], tokenLimit: number): number {
  let tokenUpperBound = 0
  for (const thread of catalog) {
    tokenUpperBound += getTokenUpperBound(serializeForRequest(thread))
    if (tokenUpperBound > tokenLimit) break
  }
  return tokenUpperBound
}
