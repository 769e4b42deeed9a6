/**
 * Counts the tokens that the catalog of threads needs in a request, and shortens a catalog that is too long. In a long
 * journal it has hundreds of thousands of tokens and is sent with every moment, so the counts are cached for each
 * thread.
 */

import { countTextTokens, yieldToEventLoop } from '#services/ai/token-count.ts'
import { loadTokens } from '#services/ai/tokenizer.ts'
import { getDatabase } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { type CatalogThread, getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'

interface ThreadTokens {
  thread: CatalogThread
  whole?: number
  outline?: number
}

/** The cached counts contain text of the journal. The weak map frees them when the database connection is closed. */
const tokensByConnection = new WeakMap<Connection, Map<string, ThreadTokens>>()

/**
 * Returns the number of tokens that a thread needs in a request. The catalog is sent as JSON inside another JSON text,
 * so it is stringified twice.
 */
export function countThreadTokens(thread: CatalogThread, part: 'whole' | 'outline' = 'whole'): number {
  const tokensByThread = tokensByConnection.get(getDatabase()) ?? new Map<string, ThreadTokens>()
  const cached = tokensByThread.get(thread.id)
  const tokens = cached && isSameThread(cached.thread, thread) ? cached : { thread }
  tokensByConnection.set(getDatabase(), tokensByThread.set(thread.id, tokens))
  const shownThread = part === 'whole' ? thread : toOutline(thread)
  tokens[part] ??= countTextTokens(JSON.stringify(JSON.stringify(shownThread)))
  return tokens[part]
}

let counting: Promise<void> | null = null

/**
 * Counts the tokens of all threads in advance. Counting them only when a request needs them would block the main
 * process for too long in a long journal.
 */
export function countCatalogTokens(): Promise<void> {
  counting ??= countThreadByThread().finally(() => {
    counting = null
  })
  return counting
}

async function countThreadByThread() {
  const catalog = getAnalysisThreadContext()
  if (countCatalogBytesUpTo(MAX_CATALOG_TOKENS, catalog) <= MAX_CATALOG_TOKENS) return
  await loadTokens()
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

const MAX_CATALOG_TOKENS = 50_000

/** A thread of the catalog. If the catalog is shortened, only `name` and `type` are certain to be present. */
export type OutlinedThread = Pick<CatalogThread, 'name' | 'type'> & Partial<CatalogThread>

/**
 * Shortens the catalog to `MAX_CATALOG_TOKENS`. The threads that changed last keep all their fields, the others only
 * their name and type.
 */
export function outlineCatalog(catalog: CatalogThread[]): { threads: OutlinedThread[]; tokens: number } {
  const bytes = countCatalogBytesUpTo(MAX_CATALOG_TOKENS, catalog)
  if (bytes <= MAX_CATALOG_TOKENS) return { threads: catalog, tokens: bytes }
  let tokens = catalog.reduce((sum, thread) => sum + countThreadTokens(thread, 'outline'), 0)
  let isFull = false
  const threads = catalog.map((thread) => {
    const extraTokens = isFull ? 0 : countThreadTokens(thread) - countThreadTokens(thread, 'outline')
    isFull ||= tokens + extraTokens > MAX_CATALOG_TOKENS
    if (isFull) return toOutline(thread)
    tokens += extraTokens
    return thread
  })
  return { threads, tokens }
}

/**
 * Returns the size of the catalog in bytes, or any number above `limit` if it is larger. A text never has more tokens
 * than bytes, so most catalogs are known to be small enough without counting tokens, which is slow.
 */
export function countCatalogBytesUpTo(limit: number, catalog: CatalogThread[]): number {
  let bytes = 0
  for (const thread of catalog) {
    bytes += Buffer.byteLength(JSON.stringify(JSON.stringify(thread)))
    if (bytes > limit) break
  }
  return bytes
}
