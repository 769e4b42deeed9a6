/** A month as the model is shown it: its moments and threads as numbered sources, and its images by keys. */

import type { SynthesisPeriod, SynthesisSourceData } from '#shared/synthesis.ts'
import { CitationRegistry } from '../chat-tools/citation-registry.ts'
import { getSynthesisMomentSources, type SynthesisMomentSource } from '../db-ops/chapter-sources.ts'

/** The month's lesser threads are not cited. */
const MAX_CITED_THREADS = 24

export interface MonthSources {
  moments: SynthesisMomentSource[]
  /** Stored with the chapter. */
  data: SynthesisSourceData
  /** All that the chapter may cite. */
  registry: CitationRegistry
  images: ChapterImageCatalogItem[]
  /** What is sent. */
  payload: object
}

export const readMonthSources = (period: SynthesisPeriod) => monthSourcesOf(period, getSynthesisMomentSources(period))

export function monthSourcesOf(period: SynthesisPeriod, moments: SynthesisMomentSource[]): MonthSources {
  const data = buildDirectSynthesisSourceData(period, moments)
  const registry = new CitationRegistry()
  const images = buildChapterImageCatalog(moments)
  const { totalMoments, activeDays, distinctRelatedThreads } = data.statistics
  const payload = {
    period,
    statistics: {
      total_moments: totalMoments,
      active_days: activeDays,
      distinct_related_threads: distinctRelatedThreads,
    },
    period_summaries: [],
    ...buildSynthesisPromptSources(moments, data.threads, images, registry),
  }
  return { moments, data, registry, images, payload }
}

/** The strongest threads come first. */
export function buildDirectSynthesisSourceData(
  period: SynthesisPeriod,
  sources: SynthesisMomentSource[],
): SynthesisSourceData {
  const threads = new Map<string, SynthesisSourceData['threads'][number]>()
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
    threads: [...threads.values()].sort(
      (a, b) => b.linkedMomentCount - a.linkedMomentCount || (a.name ?? '').localeCompare(b.name ?? ''),
    ),
  }
}

/** The keys follow the order of the days; those of the threads come after. */
function buildSynthesisPromptSources(
  sources: SynthesisMomentSource[],
  threads: SynthesisSourceData['threads'],
  images: ChapterImageCatalogItem[],
  registry: CitationRegistry,
) {
  const moments = sources.map(({ id, entryId, name, summary, content, date, updatedAt }) => {
    const citation = registry.registerMoment({ id, entry_id: entryId, name, date, updated_at: updatedAt })
    registry.addEvidence(citation, 'moment_summary', summary)
    registry.addEvidence(citation, 'moment_description', content)
    const shown = images.filter(({ momentIds }) => momentIds.includes(id))
    const keys = shown.map(({ key }) => ({ image_key: key }))
    return { citation_key: citation.key, date, name, summary, content, images: keys }
  })
  const entryCounts = countThreadEntries(sources)
  const cited = threads.slice(0, MAX_CITED_THREADS).map(({ id, name, summary, updatedAt, linkedMomentCount }) => {
    const citation = registry.registerThread({ id, name, type: null, updated_at: updatedAt })
    registry.addEvidence(citation, 'thread_summary', summary)
    const counts = { linked_moment_count: linkedMomentCount, linked_entry_count: entryCounts.get(id) ?? 0 }
    return { citation_key: citation.key, name, summary, ...counts }
  })
  return { moments, threads: cited }
}

export interface ChapterImageCatalogItem {
  /** "I1", "I2" and so on. */
  key: string
  attachmentId: string
  momentIds: string[]
}

/** An image that belongs to several moments has one key. */
export function buildChapterImageCatalog(sources: SynthesisMomentSource[]): ChapterImageCatalogItem[] {
  const images = new Map<string, ChapterImageCatalogItem>()
  for (const { id: attachmentId, momentId } of sources.flatMap((moment) => moment.images)) {
    const known = images.get(attachmentId)
    if (known) known.momentIds.push(momentId)
    else images.set(attachmentId, { key: `I${images.size + 1}`, attachmentId, momentIds: [momentId] })
  }
  return [...images.values()]
}

/** On how many days each thread comes up. */
export function countThreadEntries(sources: SynthesisMomentSource[]): Map<string, number> {
  const entries = new Map<string, Set<string>>()
  for (const { entryId, threads } of sources) {
    for (const { id } of threads) entries.set(id, (entries.get(id) ?? new Set()).add(entryId))
  }
  return new Map([...entries].map(([threadId, { size }]) => [threadId, size]))
}

/** An eventful month is told in more scenes. */
export function getMinimumSynthesisSceneCount({ statistics }: SynthesisSourceData): 1 | 2 | 3 | 4 {
  const { totalMoments, activeDays, distinctRelatedThreads } = statistics
  if (totalMoments >= 18 || activeDays >= 12 || distinctRelatedThreads >= 8) return 4
  if (totalMoments >= 8 || activeDays >= 6 || distinctRelatedThreads >= 4) return 3
  if (totalMoments >= 3 || activeDays >= 3 || distinctRelatedThreads >= 2) return 2
  return 1
}
