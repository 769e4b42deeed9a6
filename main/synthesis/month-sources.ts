/**
 * Collects what the model needs to write a chapter: the month's moments, threads and images. Each has a short key, with
 * which the model refers to it.
 */

import type { SynthesisPeriod, SynthesisSourceData } from '#shared/synthesis.ts'
import { CitationRegistry } from '../chat-tools/citation-registry.ts'
import { getSynthesisMomentSources, type SynthesisMomentSource } from '../db-ops/chapter-sources.ts'

/** The model is given at most this many threads: the ones with the most moments. */
const MAX_CITED_THREADS = 24

export interface MonthSources {
  moments: SynthesisMomentSource[]
  /**
   * The month's moments and threads as they are now. They are stored together with the chapter that is written from
   * them.
   */
  sourceData: SynthesisSourceData
  /** The moments and threads that the chapter may cite. */
  registry: CitationRegistry
  images: ChapterImageCatalogItem[]
  promptPayload: object
}

export const readMonthSources = (period: SynthesisPeriod) =>
  buildMonthSources(period, getSynthesisMomentSources(period))

export function buildMonthSources(period: SynthesisPeriod, moments: SynthesisMomentSource[]): MonthSources {
  const sourceData = buildDirectSynthesisSourceData(period, moments)
  const registry = new CitationRegistry()
  const images = buildChapterImageCatalog(moments)
  const { totalMoments, activeDays, distinctRelatedThreads } = sourceData.statistics
  const promptPayload = {
    period,
    statistics: {
      total_moments: totalMoments,
      active_days: activeDays,
      distinct_related_threads: distinctRelatedThreads,
    },
    period_summaries: [],
    ...buildSynthesisPromptSources(moments, sourceData.threads, images, registry),
  }
  return { moments, sourceData, registry, images, promptPayload }
}

type ThreadSummary = SynthesisSourceData['threads'][number]

/**
 * Collects the statistics, moments and threads of a month, which are stored together with its chapter. Threads with the
 * most moments come first.
 */
export function buildDirectSynthesisSourceData(
  period: SynthesisPeriod,
  sources: SynthesisMomentSource[],
): SynthesisSourceData {
  const threads = new Map<string, ThreadSummary>()
  for (const thread of sources.flatMap((moment) => moment.threads)) {
    const linkedMomentCount = (threads.get(thread.id)?.linkedMomentCount ?? 0) + 1
    threads.set(thread.id, { ...thread, linkedMomentCount })
  }
  return {
    version: 1,
    period,
    statistics: {
      totalMoments: sources.length,
      activeDays: new Set(sources.map(({ date }) => date)).size,
      distinctRelatedThreads: threads.size,
    },
    moments: sources.map(({ id, name, summary, date, updatedAt }) => ({ id, name, summary, date, updatedAt })),
    threads: [...threads.values()].sort(byMomentCountAndName),
  }
}

function byMomentCountAndName(a: ThreadSummary, b: ThreadSummary): number {
  return b.linkedMomentCount - a.linkedMomentCount || (a.name ?? '').localeCompare(b.name ?? '')
}

/**
 * Gives each moment and thread a citation key, and describes them for the model. The moments get their keys first, in
 * the order of their dates.
 */
function buildSynthesisPromptSources(
  sources: SynthesisMomentSource[],
  threads: ThreadSummary[],
  images: ChapterImageCatalogItem[],
  registry: CitationRegistry,
) {
  const entryCounts = countThreadEntries(sources)
  const citableThreads = threads.slice(0, MAX_CITED_THREADS)
  return {
    moments: sources.map((moment) => registerMomentSource(moment, images, registry)),
    threads: citableThreads.map((thread) => registerThreadSource(thread, entryCounts.get(thread.id) ?? 0, registry)),
  }
}

/** Gives the moment a citation key. Returns the description of the moment for the model. */
function registerMomentSource(
  { id, entryId, name, summary, content, date, updatedAt }: SynthesisMomentSource,
  images: ChapterImageCatalogItem[],
  registry: CitationRegistry,
) {
  const citation = registry.registerMoment({ id, entry_id: entryId, name, date, updated_at: updatedAt })
  registry.addEvidence(citation, 'moment_summary', summary)
  registry.addEvidence(citation, 'moment_description', content)
  const momentImages = images.filter(({ momentIds }) => momentIds.includes(id))
  const imageKeys = momentImages.map(({ key }) => ({ image_key: key }))
  return { citation_key: citation.key, date, name, summary, content, images: imageKeys }
}

/** Gives the thread a citation key. Returns the description of the thread for the model. */
function registerThreadSource(
  { id, name, summary, updatedAt, linkedMomentCount }: ThreadSummary,
  entryCount: number,
  registry: CitationRegistry,
) {
  const citation = registry.registerThread({ id, name, type: null, updated_at: updatedAt })
  registry.addEvidence(citation, 'thread_summary', summary)
  return {
    citation_key: citation.key,
    name,
    summary,
    linked_moment_count: linkedMomentCount,
    linked_entry_count: entryCount,
  }
}

/** An image that the model can choose for a chapter. */
export interface ChapterImageCatalogItem {
  /** The key with which the model chooses the image: "I1", "I2" and so on. */
  key: string
  attachmentId: string
  momentIds: string[]
}

/** Lists the month's images. An image that belongs to several moments is listed once. */
export function buildChapterImageCatalog(sources: SynthesisMomentSource[]): ChapterImageCatalogItem[] {
  const images = new Map<string, ChapterImageCatalogItem>()
  for (const { id: attachmentId, momentId } of sources.flatMap((moment) => moment.images)) {
    const listedImage = images.get(attachmentId)
    if (listedImage) {
      listedImage.momentIds.push(momentId)
    } else {
      const key = `I${images.size + 1}`
      images.set(attachmentId, { key, attachmentId, momentIds: [momentId] })
    }
  }
  return [...images.values()]
}

export function countThreadEntries(sources: SynthesisMomentSource[]): Map<string, number> {
  const entryIdsByThread = new Map<string, Set<string>>()
  for (const { entryId, threads } of sources) {
    for (const { id } of threads) {
      const entryIds = entryIdsByThread.get(id) ?? new Set()
      entryIdsByThread.set(id, entryIds.add(entryId))
    }
  }
  return new Map([...entryIdsByThread].map(([threadId, { size }]) => [threadId, size]))
}

export function getMinimumSynthesisSceneCount({ statistics }: SynthesisSourceData): 1 | 2 | 3 | 4 {
  const { totalMoments, activeDays, distinctRelatedThreads } = statistics
  if (totalMoments >= 18 || activeDays >= 12 || distinctRelatedThreads >= 8) return 4
  if (totalMoments >= 8 || activeDays >= 6 || distinctRelatedThreads >= 4) return 3
  if (totalMoments >= 3 || activeDays >= 3 || distinctRelatedThreads >= 2) return 2
  return 1
}
