/**
 * How much room the threads take in a request. The catalog of a long journal has hundreds of thousands of tokens and goes
 * along with every moment, so each thread is counted only when it has changed.
 */

import { countTextTokens, yieldToEventLoop } from '#services/ai/token-count.ts'
import { loadTokens } from '#services/ai/tokenizer.ts'
import { getDatabase } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { type CatalogThread, getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'

interface Size {
  thread: CatalogThread
  whole?: number
  outline?: number
}

/** Gone with the connection, like everything that holds words of the journal. */
const counted = new WeakMap<Connection, Map<string, Size>>()

/** In tokens. A catalog travels as JSON within JSON, which escapes every quotation mark. */
export function measureThread(thread: CatalogThread, part: 'whole' | 'outline' = 'whole'): number {
  const sizes = counted.get(getDatabase()) ?? new Map<string, Size>()
  const known = sizes.get(thread.id)
  const size = known && isSameThread(known.thread, thread) ? known : { thread }
  counted.set(getDatabase(), sizes.set(thread.id, size))
  const shown = part === 'whole' ? thread : outlineOf(thread)
  size[part] ??= countTextTokens(JSON.stringify(JSON.stringify(shown)))
  return size[part]
}

let measuring: Promise<void> | null = null

/** To be called while there is time: the first count of a long journal would hold the main process for too long in one piece. */
export function measureCatalog(): Promise<void> {
  measuring ??= measureInTurns().finally(() => {
    measuring = null
  })
  return measuring
}

async function measureInTurns() {
  const catalog = getAnalysisThreadContext()
  if (countBytesUpTo(MAX_CATALOG_TOKENS, catalog) <= MAX_CATALOG_TOKENS) return
  await loadTokens()
  for (const thread of catalog) {
    await yieldToEventLoop()
    measureThread(thread, 'outline')
    measureThread(thread)
  }
}

function isSameThread(one: CatalogThread, other: CatalogThread): boolean {
  return (
    one.summary === other.summary &&
    one.name === other.name &&
    one.type === other.type &&
    JSON.stringify(one.evidence) === JSON.stringify(other.evidence)
  )
}

const outlineOf = ({ name, type }: CatalogThread) => ({ name, type })

const MAX_CATALOG_TOKENS = 50_000

/** What is known of a thread, but always its name and type. */
export type OutlinedThread = Pick<CatalogThread, 'name' | 'type'> & Partial<CatalogThread>

/** Every thread by its name and type, and the latest with all that is known of them. */
export function outlineCatalog(catalog: CatalogThread[]): { threads: OutlinedThread[]; tokens: number } {
  const bytes = countBytesUpTo(MAX_CATALOG_TOKENS, catalog)
  if (bytes <= MAX_CATALOG_TOKENS) return { threads: catalog, tokens: bytes }
  let tokens = catalog.reduce((sum, thread) => sum + measureThread(thread, 'outline'), 0)
  let isFull = false
  const threads = catalog.map((thread) => {
    const more = isFull ? 0 : measureThread(thread) - measureThread(thread, 'outline')
    isFull ||= tokens + more > MAX_CATALOG_TOKENS
    if (isFull) return outlineOf(thread)
    tokens += more
    return thread
  })
  return { threads, tokens }
}

/**
 * The room that these threads take at most, or any number beyond the limit. No text has more tokens than bytes, and the
 * threads of most journals are short enough to need no count.
 */
export function countBytesUpTo(limit: number, catalog: CatalogThread[]): number {
  let bytes = 0
  for (const thread of catalog) {
    bytes += Buffer.byteLength(JSON.stringify(JSON.stringify(thread)))
    if (bytes > limit) break
  }
  return bytes
}
