/**
 * How much room the threads take in a request. The catalog of a long journal has hundreds of thousands of tokens and goes
 * along with every moment, so each thread is counted only when it has changed.
 */
import { countTextTokens } from '#services/ai/token-count.ts'
import type { CatalogThread } from '../db-ops/thread-catalog.ts'

interface Room {
  text: string
  whole: number
  outline: number
}

const counted = new Map<string, Room>()

/** In tokens. A catalog travels as JSON within JSON, which escapes every quotation mark. */
export function measureThread(thread: CatalogThread): Room {
  const text = JSON.stringify(thread)
  const known = counted.get(thread.id)
  if (known?.text === text) return known
  const count = (json: string) => countTextTokens(JSON.stringify(json))
  const room = { text, whole: count(text), outline: count(JSON.stringify(outlineOf(thread))) }
  counted.set(thread.id, room)
  return room
}

const outlineOf = ({ name, type }: CatalogThread) => ({ name, type })

const MAX_CATALOG_TOKENS = 50_000

/** What is known of a thread, but always its name and type. */
export type OutlinedThread = Pick<CatalogThread, 'name' | 'type'> & Partial<CatalogThread>

/** Every thread by its name and type, and the latest with all that is known of them. */
export function outlineCatalog(catalog: CatalogThread[]): { threads: OutlinedThread[]; tokens: number } {
  // No text has more tokens than bytes, and most journals are short enough to be let through uncounted.
  const bytes = Buffer.byteLength(JSON.stringify(JSON.stringify(catalog)))
  if (bytes <= MAX_CATALOG_TOKENS) return { threads: catalog, tokens: bytes }
  let tokens = 0
  for (const thread of catalog) tokens += measureThread(thread).outline
  const threads = catalog.map((thread) => {
    const { whole, outline } = measureThread(thread)
    if (tokens + whole - outline > MAX_CATALOG_TOKENS) return outlineOf(thread)
    tokens += whole - outline
    return thread
  })
  return { threads, tokens }
}
