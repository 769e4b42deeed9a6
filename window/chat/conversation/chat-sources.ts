import type { ReflectionCitation } from '#shared/citations.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'

const sections = [
  { type: 'thread', title: 'Threads' },
  { type: 'moment', title: 'Moments' },
  { type: 'entry', title: 'Entries' },
] as const

/**
 * Returns the sources that are cited in a reflection, grouped by type. Each source is listed once, with the name that
 * it has in the newest reply.
 */
export function collectChatSources(messages: ChatViewMessage[]) {
  const sources = new Map<string, ReflectionCitation>()
  const newestFirst = messages.toReversed()
  for (const { citations, pending } of newestFirst) {
    if (pending) continue
    for (const citation of citations) {
      const sourceKey = `${citation.type}:${citation.id}`
      if (!sources.has(sourceKey)) sources.set(sourceKey, citation)
    }
  }
  return sections
    .map(({ type, title }) => ({ title, citations: [...sources.values()].filter((source) => source.type === type) }))
    .filter(({ citations }) => citations.length > 0)
}

const dayFormat = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium', timeZone: 'UTC' })

/** Returns the name of a source, or the date if the source is an entry. */
export function citationDisplayLabel({ type, title, label, entryDate, date }: ReflectionCitation): string {
  if (type !== 'entry') return title?.trim() || label
  const day = entryDate ?? date
  if (!day) return label
  const timestamp = Date.parse(`${day.slice(0, 10)}T00:00:00Z`)
  return Number.isNaN(timestamp) ? day : dayFormat.format(timestamp)
}
