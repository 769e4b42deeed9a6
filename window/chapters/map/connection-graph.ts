/** Loads the moments and threads of a month, and the links between them, for the connection map. */

import { useQuery } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { CalendarMoment } from '#shared/moments.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import type { RelationLink } from '#shared/relations.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import type { GraphThread } from '#shared/threads.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { queryPresets } from '../../data/query-presets.ts'
import { momentsRepository, relationsRepository, threadsRepository } from '../../data/repositories.ts'
import { parseThreadType } from '../../data/threads.ts'

export interface ThreadNode {
  /**
   * The prefixes keep a thread and a moment with the same raw id apart, since both kinds of node
   * share one set of ids. `rawId` is the id without prefix, with which the map opens the details.
   */
  id: `s-${string}`
  type: 'thread'
  rawId: string
  label: string
}

export interface MomentNode {
  /** Don't change the form of these ids: the position of each moment on the map is derived from its id. */
  id: `l-${string}`
  type: 'moment'
  rawId: string
  label: string
  date: DayKey
}

export interface ConnectionGraph {
  threads: ThreadNode[]
  moments: MomentNode[]
  links: ConnectionLink[]
}

/**
 * A link always runs from a thread to a moment. Two threads are connected just through a moment
 * that they share.
 */
export interface ConnectionLink {
  source: ThreadNode['id']
  target: MomentNode['id']
}

const threadNodeId = (id: string) => `s-${id}` as const
const momentNodeId = (id: string) => `l-${id}` as const

export function useConnectionGraph({ key }: SynthesisPeriod) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.graph.month(key),
    queryFn: () => loadConnectionGraph(key),
  })
}

/** Returns the moments and threads of a month, but leaves out those without links. */
async function loadConnectionGraph(month: string): Promise<ConnectionGraph> {
  const { fromDate, toDate } = getMonthDateBounds(month)
  // These two requests don't depend on each other, so they run at the same time. The threads have
  // to wait, because their ids come from the relations. If one request fails, the whole query
  // fails.
  const [relations, moments] = await Promise.all([
    relationsRepository.getAll(fromDate, toDate),
    momentsRepository.getDatesInRange(fromDate, toDate),
  ])
  // A thread has one relation for each of its moments, so its id can occur many times here.
  const threadIds = [...new Set(relations.map(({ thread_id }) => thread_id))]
  const threads = await threadsRepository.getByIdsForGraph(threadIds)

  // Threads whose type `parseThreadType` doesn't accept are dropped before the links are built, so
  // that their links disappear too.
  const threadNodes = threads.filter(({ type }) => parseThreadType(type)).map(toThreadNode)
  const momentNodes = moments.map(toMomentNode)
  // The order matters: first the links without a node are removed, then the nodes without a link.
  // If thread B is dropped and moment 2 was linked to B alone, the link B–2 goes first, and then
  // moment 2 is left out as well.
  const links = toGraphLinks(relations, [...threadNodes, ...momentNodes])
  const linkedNodeIds = new Set<string>(links.flatMap(({ source, target }) => [source, target]))
  return {
    threads: threadNodes.filter(({ id }) => linkedNodeIds.has(id)),
    moments: momentNodes.filter(({ id }) => linkedNodeIds.has(id)),
    links,
  }
}

function toThreadNode({ id, name }: GraphThread): ThreadNode {
  // `||` also replaces an empty name, which would leave the node without a visible label.
  return { id: threadNodeId(id), type: 'thread', rawId: id, label: name || '(unnamed thread)' }
}

function toMomentNode({ id, name, date }: CalendarMoment): MomentNode {
  return { id: momentNodeId(id), type: 'moment', rawId: id, label: name || '(unnamed moment)', date }
}

/**
 * Keeps a link if both of its ends are among the nodes. A link to a missing node would have no
 * coordinates when the map draws its lines.
 */
function toGraphLinks(relations: RelationLink[], nodes: (ThreadNode | MomentNode)[]): ConnectionLink[] {
  const nodeIds = new Set<string>(nodes.map(({ id }) => id))
  const links = relations.map(({ thread_id, moment_id }) => {
    return { source: threadNodeId(thread_id), target: momentNodeId(moment_id) }
  })
  return links.filter(({ source, target }) => nodeIds.has(source) && nodeIds.has(target))
}
