/**
 * The tools that search for moments and threads. They return short summaries. With the tools in `get-tools.ts`, a model
 * can then read a record in full.
 */

import { createLogger } from '#services/logging/logger.ts'
import { truncate } from '#shared/cut-text.ts'
import { findMoments } from '../db-ops/moment-lists.ts'
import type { MomentSearchScope } from '../db-ops/moment-search.ts'
import { getRelatedThreadsByMoment } from '../db-ops/relations.ts'
import { findThreads } from '../db-ops/thread-lists.ts'
import { getThreadById } from '../db-ops/threads.ts'
import {
  type FindMomentsArguments,
  findMomentsArguments,
  findThreadsArguments,
  ToolArgumentError,
} from './arguments.ts'
import type { CitationRegistry } from './citation-registry.ts'
import { decodeMomentCursor, encodeMomentCursor } from './cursor.ts'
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
  given: unknown,
  sources: CitationRegistry,
  context?: JournalToolContext,
): Promise<object> {
  const startedAt = performance.now()
  const asked = findMomentsArguments.parse(given)
  const isCurator = context?.retrievalProfile === 'curator'
  if (isCurator) checkCuratorLimits(asked)

  const query = asked.query?.trim() || null
  const { from = null, to = null, thread_id: threadId = null } = asked
  const scope = { fromDate: from, toDate: to, threadId }
  const retrieval = query ? (asked.retrieval ?? 'hybrid') : null
  const order = asked.order ?? 'recent'
  const mode = asked.mode ?? 'focused'
  const limit =
    asked.limit ?? (isCurator ? CURATOR_TOOL_POLICY.findMomentsDefaultLimit : FIND_MOMENTS_LIMITS[mode].default)
  const request = { query, from, to, threadId, retrieval, order: query ? 'relevance' : order, mode } as const
  const offset = asked.cursor ? decodeMomentCursor(asked.cursor, request) : 0

  const thread = threadId ? getThreadById(threadId) : null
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
  const found =
    threadId && !thread
      ? emptyMomentResult(retrieval)
      : query && retrieval
        ? await findByQuery(query, scope, retrieval, { limit, offset }, context)
        : listTimeline(scope, order, { limit, offset })

  const { moments, total, counts } = found
  const end = offset + moments.length
  const hasMore = end < total
  const coverage = {
    returned_count: moments.length,
    ...counts,
    has_more: hasMore,
    ...(hasMore && !isCurator && { next_cursor: encodeMomentCursor(request, end) }),
    available_from: found.availableFrom,
    available_to: found.availableTo,
  }
  log.sensitive('find_moments returned', {
    ...coverage,
    retrieval: found.retrieval,
    moments: toNumberedMap(moments.map(({ date, name }) => `${date} — ${name?.trim() || 'Untitled'}`)),
  })
  reportRetrieval(context, {
    tool: 'find_moments',
    retrieval: found.retrieval,
    returnedCount: moments.length,
    candidateCount: total,
    durationMs: performance.now() - startedAt,
  })
  if (threadId && !thread) {
    return { found: false, thread_id: threadId, retrieval: found.retrieval, coverage, moments: [] }
  }

  const threads = getRelatedThreadsByMoment(moments.map(({ id }) => id))
  return {
    retrieval: found.retrieval,
    coverage,
    moments: moments.map((moment) => {
      const { id, name, date } = moment
      const citation = sources.registerMoment(moment)
      const summary = truncate(moment.summary, MAX_PREVIEW_CHARS) || null
      sources.addEvidence(citation, 'moment_summary', summary)
      return { id, citation_key: citation.key, name, date, summary, related_threads: threads.get(id) ?? [] }
    }),
  }
}

function checkCuratorLimits({ mode, cursor, limit = 0 }: FindMomentsArguments) {
  if (mode === 'exhaustive') {
    throw new ToolArgumentError('exhaustive find_moments retrieval is unavailable to the curator')
  }
  if (cursor) throw new ToolArgumentError('find_moments pagination is unavailable to the curator')
  const most = CURATOR_TOOL_POLICY.findMomentsMaxLimit
  if (limit > most) throw new ToolArgumentError(`curator find_moments is limited to ${most} results`)
}

interface Page {
  limit: number
  offset: number
}

async function findByQuery(
  query: string,
  scope: MomentSearchScope,
  requested: Retrieval,
  page: Page,
  context?: JournalToolContext,
) {
  const { candidateCount, scopeCount, embeddingSearchableCount, lexicalMatchCount, ...found } =
    await searchMomentsByQuery(query, scope, requested, page, context)
  const counts: Record<MomentSearchCounter, number> = {
    candidate_count: candidateCount,
    scope_count: scopeCount,
    embedding_searchable_count: embeddingSearchableCount,
    lexical_match_count: lexicalMatchCount,
  }
  return { ...found, total: candidateCount, counts }
}

function listTimeline(scope: MomentSearchScope, order: 'recent' | 'chronological', page: Page) {
  const { totalCount: total, ...found } = findMoments({ ...scope, ...page, order })
  return { ...found, retrieval: 'timeline' as const, total, counts: { matching_count: total } }
}

function emptyMomentResult(retrieval: Retrieval | null) {
  const counts = retrieval
    ? { candidate_count: 0, scope_count: 0, embedding_searchable_count: 0, lexical_match_count: 0 }
    : { matching_count: 0 }
  const none = { moments: [], total: 0, availableFrom: null, availableTo: null }
  return { ...none, retrieval: retrieval ?? ('timeline' as const), counts }
}

export function findThreadsTool(given: unknown, sources: CitationRegistry, context?: JournalToolContext): object {
  const startedAt = performance.now()
  const asked = findThreadsArguments.parse(given)
  const isCurator = context?.retrievalProfile === 'curator'
  const { findThreadsMaxLimit: most, findThreadsDefaultLimit } = CURATOR_TOOL_POLICY
  if (isCurator && (asked.limit ?? 0) > most) {
    throw new ToolArgumentError(`curator find_threads is limited to ${most} results`)
  }
  const limit = asked.limit ?? (isCurator ? findThreadsDefaultLimit : FIND_THREADS_LIMITS.default)
  log.sensitive('find_threads called', { query: asked.query ?? null, limit })
  const threads = findThreads({ query: asked.query, limit })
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
  return {
    threads: threads.map((thread) => {
      const { id, name, type } = thread
      const citation = sources.registerThread(thread)
      const summary = truncate(thread.summary, MAX_PREVIEW_CHARS) || null
      sources.addEvidence(citation, 'thread_summary', summary)
      return { id, citation_key: citation.key, name, type, summary }
    }),
  }
}

const toNumberedMap = (lines: string[]) => Object.fromEntries(lines.map((line, index) => [index + 1, line]))

/** Calls the caller's `onRetrieval` callback. An error in the callback must not make the tool fail. */
function reportRetrieval(context: JournalToolContext | undefined, event: RetrievalTelemetryEvent) {
  try {
    context?.onRetrieval?.(event)
  } catch {
    log.debug('Retrieval telemetry callback failed')
  }
}
