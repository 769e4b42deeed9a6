/** Creates the chapter of a month from its moments. It has the same form as chapters that the AI has written. */

import type { SynthesisRow } from '#db/records/chapters.ts'
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import { CitationRegistry } from '#main/chat-tools/citation-registry.ts'
import { getSynthesisId } from '#main/db-ops/chapters.ts'
import { SYNTHESIS_PROMPT_VERSION } from '#main/synthesis/chapter-prompt.ts'
import type { ChapterDocument, ChapterNarrativeScene } from '#shared/chapter-document.ts'
import { createCitationLink } from '#shared/citation-markers.ts'
import { serializeReflectionCitations } from '#shared/citations.ts'
import type { MonthKey } from '#shared/day-key.ts'
import type { SynthesisPeriod, SynthesisSourceData } from '#shared/synthesis.ts'
import { TEST_USER_ID } from '../test-user.ts'
import type { SeededRandom } from './random.ts'

export interface LinkedMoment {
  moment: MomentRow
  threads: ThreadRow[]
  imageIds: string[]
}

interface ThreadMoments {
  thread: ThreadRow
  moments: LinkedMoment[]
}

const MAX_SCENES = 4
const MOMENTS_PER_SCENE = 7

export function createChapter(month: MonthKey, moments: LinkedMoment[], random: SeededRandom): SynthesisRow {
  const period = { kind: 'month', key: month } as const
  const registry = new CitationRegistry()
  for (const { moment } of moments) {
    const citation = registry.registerMoment(moment)
    registry.addEvidence(citation, 'moment_summary', moment.summary)
  }
  const threads = groupByThread(moments)
  const scenes = threads.slice(0, MAX_SCENES).map((thread, index) => createScene(index, thread, registry, random))
  const text = scenes.flatMap(({ paragraphs }) => paragraphs).join('\n')
  const mainNames = threads.slice(0, 3).map(({ thread }) => thread.name)
  const document: ChapterDocument = {
    version: 1,
    title: mainNames.join(', ').slice(0, 120),
    summary: `A month of ${moments.length} moments, most of them about ${mainNames.join(', ')}.`,
    scenes,
  }
  const { lastDay, writtenAt } = getLastDayAndWritingTime(month)
  return {
    id: getSynthesisId(TEST_USER_ID, period),
    period_kind: 'month',
    period_key: month,
    content: JSON.stringify(document),
    source_data: JSON.stringify(createSourceData(period, moments, threads)),
    citations: serializeReflectionCitations(registry.finalize(text)),
    coverage_start: `${month}-01`,
    coverage_end: lastDay,
    is_stale: false,
    prompt_version: SYNTHESIS_PROMPT_VERSION,
    model: 'made-up',
    generated_at: writtenAt,
    updated_at: writtenAt,
    deleted_at: null,
    sync_status: 'synced',
  }
}

/** Returns the last day of the month, and the time when its chapter was written: the next morning. */
function getLastDayAndWritingTime(key: MonthKey): { lastDay: string; writtenAt: string } {
  const [year = 0, month = 0] = key.split('-').map(Number)
  // `month` is counted from 1, but Date.UTC counts from 0. So these dates are in the month after `key`, and day 0 of
  // that month is the last day of `key`.
  return {
    lastDay: new Date(Date.UTC(year, month, 0)).toISOString().slice(0, 10),
    writtenAt: new Date(Date.UTC(year, month, 1, 9)).toISOString(),
  }
}

/** Returns the data from which the chapter was written. */
function createSourceData(
  period: SynthesisPeriod,
  moments: LinkedMoment[],
  threads: ThreadMoments[],
): SynthesisSourceData {
  const days = new Set(moments.map(({ moment }) => moment.date))
  return {
    version: 1,
    period,
    statistics: { totalMoments: moments.length, activeDays: days.size, distinctRelatedThreads: threads.length },
    moments: moments.map(({ moment: { id, name, summary, date, updated_at } }) => {
      return { id, name, summary, date, updatedAt: updated_at }
    }),
    threads: threads.map(({ thread: { id, name, summary, updated_at }, moments: threadMoments }) => {
      return { id, name, summary, updatedAt: updated_at, linkedMomentCount: threadMoments.length }
    }),
  }
}

/** Returns the threads with their moments. The thread with the most moments comes first. */
function groupByThread(moments: LinkedMoment[]): ThreadMoments[] {
  const momentsByThread = new Map<ThreadRow, LinkedMoment[]>()
  for (const moment of moments) {
    for (const thread of moment.threads) momentsByThread.set(thread, [...(momentsByThread.get(thread) ?? []), moment])
  }
  return Array.from(momentsByThread, ([thread, threadMoments]) => ({ thread, moments: threadMoments })).sort(
    (a, b) => b.moments.length - a.moments.length,
  )
}

/** Creates a scene about a thread. The first scene has a timeline, the second a number, and the others a quotation. */
function createScene(
  sceneIndex: number,
  { thread, moments: allMoments }: ThreadMoments,
  registry: CitationRegistry,
  random: SeededRandom,
): ChapterNarrativeScene {
  const moments = allMoments.slice(0, MOMENTS_PER_SCENE)
  const sentences = moments.map(({ moment }) => describeMoment(moment, registry))
  const half = Math.ceil(sentences.length / 2)
  const paragraphs = [sentences.slice(0, half), sentences.slice(half)].filter(({ length }) => length > 0)
  const images = moments.flatMap(({ moment, imageIds }) =>
    imageIds.map((attachmentId) => ({ momentId: moment.id, attachmentId })),
  )
  const dayCount = createDayCount(thread, moments, registry)
  return {
    id: random.uuid(),
    sourceMomentIds: moments.map(({ moment }) => moment.id),
    gallery: { layout: 'auto', images: images.slice(0, 12) },
    type: 'narrative',
    title: thread.name ?? '',
    paragraphs: paragraphs.map((paragraph) => paragraph.join(' ')),
    timeline: sceneIndex === 0 && moments.length >= 3 ? createTimeline(moments, registry) : null,
    figures: sceneIndex === 1 ? { items: [dayCount] } : null,
    pullQuote: sceneIndex > 1 ? (moments[0]?.moment.summary ?? null) : null,
  }
}

function describeMoment(moment: MomentRow, registry: CitationRegistry): string {
  const day = new Date(moment.date).toLocaleDateString('en-GB', { day: 'numeric', month: 'long', timeZone: 'UTC' })
  const link = createCitationLink(`“${moment.name}”`, registry.registerMoment(moment).key)
  return `${day} brought ${link}. ${moment.summary}`
}

function createTimeline(moments: LinkedMoment[], registry: CitationRegistry): ChapterNarrativeScene['timeline'] {
  const items = moments.map(({ moment }) => ({
    date: moment.date,
    title: moment.name ?? '',
    text: moment.summary ?? '',
    sourceKey: registry.registerMoment(moment).key,
  }))
  return { items }
}

function createDayCount(thread: ThreadRow, moments: LinkedMoment[], registry: CitationRegistry) {
  const days = new Set(moments.map(({ moment }) => moment.date))
  return {
    kind: 'entry_count',
    value: String(days.size),
    sourceKey: registry.registerThread(thread).key,
    label: `Days with ${thread.name}`,
    evidence: null,
  } as const
}
