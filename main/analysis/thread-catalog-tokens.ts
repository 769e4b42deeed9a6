/**
 * Counts the tokens that the catalog of threads needs in a request, and shortens a catalog that is too long. In a long
 * journal, the catalog has hundreds of thousands of tokens and is sent with every moment, so the counts are cached for
 * each thread.
 */

import { countTextTokens, yieldToEventLoop } from '#services/ai/token-count.ts'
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
  const cachedTokens = getCachedTokens(thread)
  const sentThread = part === 'whole' ? thread : toOutline(thread)
  // The catalog is sent as JSON inside another JSON text, so it is stringified twice.
  cachedTokens[part] ??= countTextTokens(JSON.stringify(JSON.stringify(sentThread)))
  return cachedTokens[part]
}

/**
 * Returns the object in which the token counts of a thread are cached. It has no counts yet if the thread is new or has
 * changed.
 */
function getCachedTokens(thread: CatalogThread): ThreadTokens {
  const connection = getDatabase()
  const tokensByThread = tokensByConnection.get(connection) ?? new Map<string, ThreadTokens>()
  tokensByConnection.set(connection, tokensByThread)
  const cachedTokens = tokensByThread.get(thread.id)
  if (cachedTokens && isSameThread(cachedTokens.thread, thread)) return cachedTokens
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
  caching ??= cacheThreadByThread().finally(() => {
    caching = null
  })
  return caching
}

async function cacheThreadByThread() {
  const catalog = getAnalysisThreadContext()
  if (isCatalogWithinBytes(MAX_CATALOG_TOKENS, catalog)) return
  await loadTokenizer()
  for (const thread of catalog) {
    await yieldToEventLoop()
    countThreadTokens(thread, 'outline')
    countThreadTokens(thread)
  }
}

function isSameThread(thread: CatalogThread, otherThread: CatalogThread): boolean {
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
  const bytes = countCatalogBytesUpTo(MAX_CATALOG_TOKENS, catalog)
  if (bytes <= MAX_CATALOG_TOKENS) return { threads: catalog, tokens: bytes }
  let tokens = catalog.reduce((sum, thread) => sum + countThreadTokens(thread, 'outline'), 0)
  let completeThreadCount = 0
  for (const thread of catalog) {
    const extraTokens = countThreadTokens(thread) - countThreadTokens(thread, 'outline')
    if (tokens + extraTokens > MAX_CATALOG_TOKENS) break
    tokens += extraTokens
    completeThreadCount++
  }
  const threads = catalog.map((thread, index) => (index < completeThreadCount ? thread : toOutline(thread)))
  return { threads, tokens }
}

/**
 * Returns whether the catalog needs at most this many bytes in a request. Counting tokens is slow. A text never has more
 * tokens than bytes, so a catalog that is within the limit doesn't have more tokens than that either.
 */
export function isCatalogWithinBytes(limit: number, catalog: CatalogThread[]): boolean {
  return countCatalogBytesUpTo(limit, catalog) <= limit
}

/** Returns the size of the catalog in bytes, or any number above `limit` if it is larger. */
function countCatalogBytesUpTo(limit: number, catalog: CatalogThread[]): number {
  let bytes = 0
  for (const thread of catalog) {
    bytes += Buffer.byteLength(JSON.stringify(JSON.stringify(thread)))
    if (bytes > limit) break
  }
  return bytes
}
