/** Creates the chapter of a month from its moments. It has the same form as chapters that the AI has written. */

import type { SynthesisRow } from '#db/records/chapters.ts'
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import { CitationRegistry } from '#main/chat-tools/citation-registry.ts'
import { getSynthesisId } from '#main/db-ops/chapters.ts'
import { SYNTHESIS_PROMPT_VERSION } from '#main/synthesis/chapter-prompt.ts'
import type { ChapterDocument, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import { citationLink } from '#shared/citation-markers.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import type { MonthKey } from '#shared/day-key.ts'
import type { SynthesisSourceData } from '#shared/synthesis.ts'
import { TEST_USER_ID } from '../test-user.ts'
import type { Chance } from './chance.ts'

export interface MomentContext {
  moment: MomentRow
  threads: ThreadRow[]
  imageIds: string[]
}

const MAX_SCENES = 4

export function createChapter(key: MonthKey, moments: MomentContext[], random: Chance): SynthesisRow {
  const registry = new CitationRegistry()
  for (const { moment } of moments) {
    const citation = registry.registerMoment(moment)
    registry.addEvidence(citation, 'moment_summary', moment.summary)
  }
  const threads = groupByThread(moments)
  const scenes = threads.slice(0, MAX_SCENES).map(({ thread, moments: threadMoments }, sceneIndex) => {
    return createScene(sceneIndex, thread, threadMoments.slice(0, 7), registry, random)
  })
  const names = threads.slice(0, 3).map(({ thread }) => thread.name)
  const document: ChapterDocument = {
    version: 1,
    title: names.join(', ').slice(0, 120),
    summary: `A month of ${moments.length} moments, most of them about ${names.join(', ')}.`,
    scenes,
  }

  const period = { kind: 'month', key } as const
  const dates = moments.map(({ moment }) => moment.date)
  const source: SynthesisSourceData = {
    version: 1,
    period,
    statistics: {
      totalMoments: moments.length,
      activeDays: new Set(dates).size,
      distinctRelatedThreads: threads.length,
    },
    moments: moments.map(({ moment: { id, name, summary, date, updated_at: updatedAt } }) => {
      return { id, name, summary, date, updatedAt }
    }),
    threads: threads.map(({ thread: { id, name, summary, updated_at: updatedAt }, moments: threadMoments }) => {
      return { id, name, summary, updatedAt, linkedMomentCount: threadMoments.length }
    }),
  }
  const [year = 0, month = 0] = key.split('-').map(Number)
  const writtenAt = new Date(Date.UTC(year, month, 1, 9)).toISOString()
  return {
    id: getSynthesisId(TEST_USER_ID, period),
    period_kind: 'month',
    period_key: key,
    content: JSON.stringify(document),
    source_data: JSON.stringify(source),
    citations: serializeReflectionCitations(
      registry.finalize(scenes.flatMap(({ paragraphs }) => paragraphs).join('\n')),
    ),
    coverage_start: `${key}-01`,
    coverage_end: new Date(Date.UTC(year, month, 0)).toISOString().slice(0, 10),
    is_stale: false,
    prompt_version: SYNTHESIS_PROMPT_VERSION,
    model: 'made-up',
    generated_at: writtenAt,
    updated_at: writtenAt,
    deleted_at: null,
    sync_status: 'synced',
  }
}

function groupByThread(moments: MomentContext[]): { thread: ThreadRow; moments: MomentContext[] }[] {
  const momentsByThread = new Map<ThreadRow, MomentContext[]>()
  for (const moment of moments) {
    for (const thread of moment.threads) momentsByThread.set(thread, [...(momentsByThread.get(thread) ?? []), moment])
  }
  return [...momentsByThread]
    .map(([thread, moments]) => ({ thread, moments }))
    .sort((a, b) => b.moments.length - a.moments.length)
}

/** Creates a scene about a thread. The first scene has a timeline, the second a number, and the others a quotation. */
function createScene(
  sceneIndex: number,
  thread: ThreadRow,
  moments: MomentContext[],
  registry: CitationRegistry,
  random: Chance,
): ChapterNarrativeScene {
  const sourceKey = (moment: MomentRow) => registry.registerMoment(moment).key
  const sentences = moments.map(({ moment }) => {
    const day = new Date(moment.date).toLocaleDateString('en-GB', { day: 'numeric', month: 'long', timeZone: 'UTC' })
    return `${day} brought ${citationLink(`“${moment.name}”`, sourceKey(moment))}. ${moment.summary}`
  })
  const half = Math.ceil(sentences.length / 2)
  const items = moments.map(({ moment }) => ({
    date: moment.date,
    title: moment.name ?? '',
    text: moment.summary ?? '',
    sourceKey: sourceKey(moment),
  }))
  const distinctDays = String(new Set(moments.map(({ moment }) => moment.date)).size)
  const dayCount = { kind: 'entry_count', value: distinctDays, sourceKey: registry.registerThread(thread).key } as const
  return {
    id: random.uuid(),
    sourceMomentIds: moments.map(({ moment }) => moment.id),
    gallery: {
      layout: 'auto',
      images: moments
        .flatMap(({ moment, imageIds }) => imageIds.map((attachmentId) => ({ momentId: moment.id, attachmentId })))
        .slice(0, 12),
    },
    type: 'narrative',
    title: thread.name ?? '',
    paragraphs: [sentences.slice(0, half), sentences.slice(half)]
      .filter(({ length }) => length > 0)
      .map((part) => part.join(' ')),
    timeline: sceneIndex === 0 && items.length >= 3 ? { items } : null,
    figures: sceneIndex === 1 ? { items: [{ ...dayCount, label: `Days with ${thread.name}`, evidence: null }] } : null,
    pullQuote: sceneIndex > 1 ? (moments[0]?.moment.summary ?? null) : null,
  }
}
