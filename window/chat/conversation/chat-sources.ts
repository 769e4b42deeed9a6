/** What the replies of a reflection draw on, each source once. */

import type { ReflectionCitation } from '#shared/citations.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'

const sections = [
  { type: 'thread', title: 'Threads' },
  { type: 'moment', title: 'Moments' },
  { type: 'entry', title: 'Entries' },
] as const

/** As the newest reply that cites it names it. */
export function collectChatSources(messages: ChatViewMessage[]) {
  const sources = new Map<string, ReflectionCitation>()
  for (const { citations, pending } of messages.toReversed()) {
    if (pending) continue
    for (const citation of citations) {
      const key = `${citation.type}:${citation.id}`
      if (!sources.has(key)) sources.set(key, citation)
    }
  }
  return sections
    .map(({ type, title }) => ({ title, citations: [...sources.values()].filter((source) => source.type === type) }))
    .filter(({ citations }) => citations.length > 0)
}

const dayFormat = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium', timeZone: 'UTC' })

export function citationDisplayLabel({ type, title, label, entryDate, date }: ReflectionCitation): string {
  if (type !== 'entry') return title?.trim() || label
  const day = entryDate ?? date
  if (!day) return label
  const time = Date.parse(`${day.slice(0, 10)}T00:00:00Z`)
  return Number.isNaN(time) ? day : dayFormat.format(time)
}
