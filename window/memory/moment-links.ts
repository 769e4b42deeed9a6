import { parseMomentThreadHref } from '#shared/moment-thread-links.ts'
import type { ResolvedRelation } from '#shared/relations.ts'

export interface LinkedThread {
  id: string
  name: string | null
}

export type MomentLink =
  | { kind: 'external' }
  /** A link to threads that the moment doesn't belong to any more. */
  | { kind: 'inactive' }
  | { kind: 'thread'; thread: LinkedThread }
  | { kind: 'group'; threads: LinkedThread[] }

/** Returns what a link in the text of a moment leads to: a web page, or threads of the moment. */
export function classifyMomentThreadLink(href: string, linkedThreads: LinkedThread[]): MomentLink {
  const threadIds = parseMomentThreadHref(href)
  if (!threadIds) return { kind: 'external' }
  const threads = linkedThreads.filter(({ id }) => threadIds.includes(id))
  const [thread] = threads
  if (!thread) return { kind: 'inactive' }
  return threads.length === 1 ? { kind: 'thread', thread } : { kind: 'group', threads }
}

/** Returns the threads that a moment belongs to, sorted by name. Relations of other moments are ignored. */
export function findLinkedThreads(momentId: string, relations: ResolvedRelation[]): LinkedThread[] {
  const nameById = new Map<string, string | null>()
  for (const { moment_id, thread_id, thread_name } of relations) {
    if (moment_id === momentId && !nameById.has(thread_id)) nameById.set(thread_id, thread_name)
  }
  const lowerCaseName = ({ name }: LinkedThread) => name?.toLowerCase() ?? ''
  return [...nameById]
    .map(([id, name]) => ({ id, name }))
    .sort((a, b) => lowerCaseName(a).localeCompare(lowerCaseName(b)) || a.id.localeCompare(b.id))
}
