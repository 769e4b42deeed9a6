import { parseMomentThreadHref } from '#shared/moment-thread-links.ts'
import type { ResolvedRelation } from '#shared/relations.ts'

export interface LinkedThread {
  id: string
  name: string | null
}

export type MomentLink =
  | { kind: 'external' }
  /** To threads that the moment no longer belongs to. */
  | { kind: 'inactive' }
  | { kind: 'thread'; thread: LinkedThread }
  | { kind: 'group'; threads: LinkedThread[] }

/** What a link in a moment's text leads to. */
export function classifyMomentThreadLink(href: string, linkedThreads: LinkedThread[]): MomentLink {
  const ids = parseMomentThreadHref(href)
  if (!ids) return { kind: 'external' }
  const [thread, ...others] = linkedThreads.filter(({ id }) => ids.includes(id))
  if (!thread) return { kind: 'inactive' }
  return others.length === 0 ? { kind: 'thread', thread } : { kind: 'group', threads: [thread, ...others] }
}

/** The threads that a moment belongs to, by name, from all relations of its entry. */
export function linkedThreadsOf(momentId: string, relations: ResolvedRelation[]): LinkedThread[] {
  const names = new Map<string, string | null>()
  for (const { moment_id, thread_id, thread_name } of relations) {
    if (moment_id === momentId && !names.has(thread_id)) names.set(thread_id, thread_name)
  }
  const sortName = ({ name }: LinkedThread) => name?.toLowerCase() ?? ''
  return [...names]
    .map(([id, name]) => ({ id, name }))
    .sort((a, b) => sortName(a).localeCompare(sortName(b)) || a.id.localeCompare(b.id))
}
