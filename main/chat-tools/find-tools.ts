/**
 * The tools that search for moments and threads. They return short summaries. With the tools in `get-tools.ts`, a model
 * can then read a record in full.
 */

import type { ThreadRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import { truncate } from '#shared/cut-text.ts'
import type { DayKey } from '#shared/day-key.ts'
import { findMoments } from '../db-ops/moment-lists.ts'
import type { FoundMoment } from '../db-ops/moment-ranking.ts'
import { getRelatedThreadsByMoment } from '../db-ops/relations.ts'
import { findThreads } from '../db-ops/thread-lists.ts'
import { getThreadById } from '../db-ops/threads.ts'
import {
  type FindMomentsArguments,
  findMomentsArguments,
  findThreadsArguments,
  ToolArgumentError,
} from './arguments.ts'
import type { CitableThread, CitationRegistry } from './citation-registry.ts'
import { decodeMomentCursor, encodeMomentCursor, type MomentSearchRequest } from './cursor.ts'
import {
  CURATOR_TOOL_POLICY,
  FIND_MOMENTS_LIMITS,
  FIND_THREADS_LIMITS,
  type MomentSearchCounter,
} from './definitions.ts'
import type { JournalToolContext, RetrievalTelemetryEvent } from './run-tool.ts'
import { type Retrieval, searchMomentsByQuery } from './search-moments.ts'

const log = createLogger('ChatTools')

const MAX_PREVIEW_CHARS = 400

export async function findMomentsTool(
  rawArguments: unknown,
  sources: CitationRegistry,
  context?: JournalToolContext,
): Promise<object> {
  const startedAt = performance.now()
  const search = createMomentSearch(findMomentsArguments.parse(rawArguments), context)
  const { threadId } = search
  const thread = threadId ? getThreadById(threadId) : null
  const isThreadMissing = threadId !== null && thread === null
  logMomentSearch(search, thread)

  const found = isThreadMissing ? emptyMomentResult(search.retrieval) : await searchMoments(search, context)
  const { retrieval, moments, total } = found
  const coverage = describeResultPage(search, found, context)
  log.sensitive('find_moments returned', {
    ...coverage,
    retrieval,
    moments: toNumberedMap(moments.map(({ date, name }) => `${date} — ${name?.trim() || 'Untitled'}`)),
  })
  reportRetrieval(context, {
    tool: 'find_moments',
    retrieval,
    returnedCount: moments.length,
    candidateCount: total,
    durationMs: performance.now() - startedAt,
  })
  if (isThreadMissing) return { found: false, thread_id: threadId, retrieval, coverage, moments: [] }
  return { retrieval, coverage, moments: registerAndFormatMoments(moments, sources) }
}

interface MomentSearch {
  query: string | null
  from: DayKey | null
  to: DayKey | null
  threadId: string | null
  /** Null if there is no query. The moments are then listed by date, as a timeline. */
  retrieval: Retrieval | null
  /** The order of a timeline. Results of a query are sorted by relevance. */
  order: 'recent' | 'chronological'
  mode: 'focused' | 'exhaustive'
  limit: number
  offset: number
}

function createMomentSearch(args: FindMomentsArguments, context?: JournalToolContext): MomentSearch {
  if (isCurator(context)) checkCuratorLimits(args)
  const query = args.query?.trim() || null
  const mode = args.mode ?? 'focused'
  const defaultLimit = isCurator(context)
    ? CURATOR_TOOL_POLICY.findMomentsDefaultLimit
    : FIND_MOMENTS_LIMITS[mode].default
  const search: MomentSearch = {
    query,
    from: args.from ?? null,
    to: args.to ?? null,
    threadId: args.thread_id ?? null,
    retrieval: query ? (args.retrieval ?? 'hybrid') : null,
    order: args.order ?? 'recent',
    mode,
    limit: args.limit ?? defaultLimit,
    offset: 0,
  }
  if (args.cursor) search.offset = decodeMomentCursor(args.cursor, toSearchWithoutPaging(search))
  return search
}

const isCurator = (context?: JournalToolContext) => context?.retrievalProfile === 'curator'

function checkCuratorLimits({ mode, cursor, limit = 0 }: FindMomentsArguments): void {
  if (mode === 'exhaustive') {
    throw new ToolArgumentError('exhaustive find_moments retrieval is unavailable to the curator')
  }
  if (cursor) throw new ToolArgumentError('find_moments pagination is unavailable to the curator')
  const maxLimit = CURATOR_TOOL_POLICY.findMomentsMaxLimit
  if (limit > maxLimit) throw new ToolArgumentError(`curator find_moments is limited to ${maxLimit} results`)
}

/** Returns the part of a search that must stay the same from page to page. */
function toSearchWithoutPaging({
  query,
  from,
  to,
  threadId,
  retrieval,
  order,
  mode,
}: MomentSearch): MomentSearchRequest {
  return { query, from, to, threadId, retrieval, order: query ? 'relevance' : order, mode }
}

function logMomentSearch(search: MomentSearch, thread: Pick<ThreadRow, 'name'> | null): void {
  const { query, from, to, threadId, retrieval, order, mode, limit, offset } = search
  log.sensitive('find_moments called', {
    query,
    retrieval: retrieval ?? 'timeline',
    thread_name: threadId && (thread?.name ?? 'Not found'),
    from,
    to,
    order,
    mode,
    limit,
    offset,
  })
}

interface FoundMoments {
  retrieval: Retrieval | 'timeline'
  /** The moments of this page. */
  moments: FoundMoment[]
  /** The number of moments on all pages. */
  total: number
  /** Numbers that tell the model how complete the result is. */
  counts: Record<MomentSearchCounter, number> | { matching_count: number }
  availableFrom: DayKey | null
  availableTo: DayKey | null
}

async function searchMoments(search: MomentSearch, context?: JournalToolContext): Promise<FoundMoments> {
  const { query, retrieval, order, limit, offset } = search
  const scope = { fromDate: search.from, toDate: search.to, threadId: search.threadId }
  if (!query || !retrieval) {
    const { totalCount, ...timeline } = findMoments({ ...scope, limit, offset, order })
    return { ...timeline, retrieval: 'timeline', total: totalCount, counts: { matching_count: totalCount } }
  }

  const page = await searchMomentsByQuery(query, scope, retrieval, { limit, offset }, context)
  return {
    retrieval: page.retrieval,
    moments: page.moments,
    total: page.candidateCount,
    counts: {
      candidate_count: page.candidateCount,
      scope_count: page.scopeCount,
      embedding_searchable_count: page.embeddingSearchableCount,
      lexical_match_count: page.lexicalMatchCount,
    },
    availableFrom: page.availableFrom,
    availableTo: page.availableTo,
  }
}

function emptyMomentResult(retrieval: Retrieval | null): FoundMoments {
  const counts = retrieval
    ? { candidate_count: 0, scope_count: 0, embedding_searchable_count: 0, lexical_match_count: 0 }
    : { matching_count: 0 }
  return {
    retrieval: retrieval ?? 'timeline',
    moments: [],
    total: 0,
    counts,
    availableFrom: null,
    availableTo: null,
  }
}

/** Describes which part of all results the model receives, and how it can request the next page. */
function describeResultPage(search: MomentSearch, found: FoundMoments, context?: JournalToolContext) {
  const { moments, total, counts, availableFrom, availableTo } = found
  const nextOffset = search.offset + moments.length
  const hasMore = nextOffset < total
  const canRequestMore = hasMore && !isCurator(context)
  return {
    returned_count: moments.length,
    ...counts,
    has_more: hasMore,
    ...(canRequestMore && { next_cursor: encodeMomentCursor(toSearchWithoutPaging(search), nextOffset) }),
    available_from: availableFrom,
    available_to: availableTo,
  }
}

/** Returns the moments in the form that the model gets, and registers them as sources that the model can cite. */
function registerAndFormatMoments(moments: FoundMoment[], sources: CitationRegistry): object[] {
  const threadsByMoment = getRelatedThreadsByMoment(moments.map(({ id }) => id))
  return moments.map((moment) => {
    const { id, name, date } = moment
    const citation = sources.registerMoment(moment)
    const summary = truncate(moment.summary, MAX_PREVIEW_CHARS) || null
    sources.addEvidence(citation, 'moment_summary', summary)
    return { id, citation_key: citation.key, name, date, summary, related_threads: threadsByMoment.get(id) ?? [] }
  })
}

export function findThreadsTool(
  rawArguments: unknown,
  sources: CitationRegistry,
  context?: JournalToolContext,
): object {
  const startedAt = performance.now()
  const args = findThreadsArguments.parse(rawArguments)
  const limit = isCurator(context) ? getCuratorThreadLimit(args.limit) : (args.limit ?? FIND_THREADS_LIMITS.default)
  log.sensitive('find_threads called', { query: args.query ?? null, limit })
  const threads = findThreads({ query: args.query, limit })
  log.sensitive('find_threads returned', {
    returned_count: threads.length,
    threads: toNumberedMap(threads.map(({ name }) => name?.trim() || 'Untitled')),
  })
  reportRetrieval(context, {
    tool: 'find_threads',
    returnedCount: threads.length,
    candidateCount: threads.length,
    durationMs: performance.now() - startedAt,
  })
  return { threads: threads.map((thread) => registerAndFormatThread(thread, sources)) }
}

function getCuratorThreadLimit(requestedLimit: number | undefined): number {
  const { findThreadsMaxLimit: maxLimit, findThreadsDefaultLimit: defaultLimit } = CURATOR_TOOL_POLICY
  const limit = requestedLimit ?? defaultLimit
  if (limit > maxLimit) throw new ToolArgumentError(`curator find_threads is limited to ${maxLimit} results`)
  return limit
}

/** Returns the thread in the form that the model gets, and registers it as a source that the model can cite. */
function registerAndFormatThread(
  thread: CitableThread & Pick<ThreadRow, 'summary'>,
  sources: CitationRegistry,
): object {
  const { id, name, type } = thread
  const citation = sources.registerThread(thread)
  const summary = truncate(thread.summary, MAX_PREVIEW_CHARS) || null
  sources.addEvidence(citation, 'thread_summary', summary)
  return { id, citation_key: citation.key, name, type, summary }
}

const toNumberedMap = (lines: string[]) => Object.fromEntries(lines.map((line, index) => [index + 1, line]))

/** Calls the caller's `onRetrieval` callback. An error in the callback must not make the tool fail. */
function reportRetrieval(context: JournalToolContext | undefined, event: RetrievalTelemetryEvent): void {
  try {
    context?.onRetrieval?.(event)
  } catch {
    log.debug('Retrieval telemetry callback failed')
  }
}
