/**
 * Creates the days and threads of a sample journal. Most threads last for some weeks, and a few for the whole time. The
 * same seed always creates the same journal.
 */

import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow, QuoteRow, RelationRow, ThreadRow } from '#db/records/memory.ts'
import type { SyncColumns } from '#db/records/sync-columns.ts'
import { createMomentThreadHref } from '#shared/moment-thread-links.ts'
import { type Chance, createChance } from './chance.ts'
import {
  BODY_PARTS,
  CLIENTS,
  DELIVERABLES,
  EMOTIONS,
  FILLERS,
  FIRST_NAMES,
  HEADLINES,
  HEALTH_MATTERS,
  HOBBIES,
  LAST_NAMES,
  MOMENT_NAMES,
  REGIONS,
  RELATION_TAGS,
  SENTENCES,
  SLOTS,
  SUMMARIES,
} from './sample-texts.ts'

export interface DiarySize {
  seed: number
  /** The last day, as "YYYY-MM-DD". There is an entry for each day before it, without gaps. */
  lastDay: string
  days: number
  moments: number
  threads: number
  images: number
}

export interface DiaryDay {
  entry: EntryRow
  moments: MomentRow[]
  relations: RelationRow[]
  quotes: QuoteRow[]
}

type ThreadKind = keyof typeof SENTENCES
/** The days are counted from the first day of the journal, which is 0. */
type Thread = ThreadRow & { kind: ThreadKind; name: string; beginsOn: number; endsOn: number }

const DAY_MS = 24 * 60 * 60 * 1000
/** Number of threads that last for the whole time. Most moments are about these. */
const LASTING_THREADS = 40
/** Numbers of threads that the moments are about, in turn. */
const THREADS_PER_MOMENT = [1, 2, 3, 2]
/** Number of days at the end that are still drafts. They haven't been analysed, so they have no moments. */
const DRAFT_DAYS = 3

export function createDiary(size: DiarySize): { threads: ThreadRow[]; days: Iterable<DiaryDay> } {
  const random = createChance(size.seed)
  const firstDay = Date.parse(size.lastDay) - (size.days - 1) * DAY_MS
  const threads = createThreads(size, firstDay, random)
  const rows = threads.map(({ kind, beginsOn, endsOn, ...row }) => row)
  return { threads: rows, days: createDays(size, firstDay, threads, random) }
}

function* createDays(size: DiarySize, firstDay: number, threads: Thread[], random: Chance): Generator<DiaryDay> {
  const scenesPerDay = [
    ...distribute(size.moments, size.days - DRAFT_DAYS, random),
    ...Array<number>(DRAFT_DAYS).fill(2),
  ]
  const pickThreads = createThreadPicker(threads, random)
  let momentCount = 0
  for (const [day, count] of scenesPerDay.entries()) {
    const date = new Date(firstDay + day * DAY_MS).toISOString().slice(0, 10)
    const scenes = Array.from({ length: count }, () => {
      return pickThreads(day, THREADS_PER_MOMENT[momentCount++ % THREADS_PER_MOMENT.length] as number)
    })
    yield createDay(date, scenes, day >= size.days - DRAFT_DAYS, random)
  }
}

/** Splits a total into random numbers, one for each day. Their sum is exactly the total. */
export function distribute(total: number, days: number, random: Chance): number[] {
  const totalBefore = (day: number) => Math.floor((day * total) / days)
  const counts = Array.from({ length: days }, (_, day) => totalBefore(day + 1) - totalBefore(day))
  for (let day = 0; day + 1 < days; day += 2) {
    const maxShift = Math.min(5, counts[day] as number, counts[day + 1] as number)
    const shift = random.between(-maxShift, maxShift)
    counts[day] = (counts[day] as number) + shift
    counts[day + 1] = (counts[day + 1] as number) - shift
  }
  return counts
}

/**
 * Returns a function that picks random threads for a moment. Each thread gets its first moment as soon as it has begun.
 * Call the function with the days in their order.
 */
function createThreadPicker(threads: Thread[], random: Chance) {
  const lastingThreads = threads.slice(0, LASTING_THREADS)
  const futureThreads = threads.slice(LASTING_THREADS)
  let currentThreads: Thread[] = []
  return (day: number, count: number): Thread[] => {
    currentThreads = currentThreads.filter(({ endsOn }) => endsOn >= day)
    const picked = new Set<Thread>()
    while (picked.size < count) {
      if (futureThreads[0] && futureThreads[0].beginsOn <= day) {
        const newThread = futureThreads.shift() as Thread
        currentThreads.push(newThread)
        picked.add(newThread)
      } else {
        picked.add(random.pick(currentThreads.length < 5 || random.happens(0.55) ? lastingThreads : currentThreads))
      }
    }
    return [...picked]
  }
}

function createDay(date: string, scenes: Thread[][], isDraft: boolean, random: Chance): DiaryDay {
  const entryId = random.uuid()
  const syncColumns: SyncColumns = {
    updated_at: `${date}T21:${random.between(10, 59)}:${random.between(10, 59)}.000Z`,
    deleted_at: null,
    sync_status: isDraft ? 'dirty' : 'synced',
  }
  const paragraphs = scenes.map((sceneThreads) =>
    sceneThreads.flatMap((thread) => writeSentences(thread, sceneThreads.length === 1 ? 3 : 2, random)),
  )
  const headline = random.happens(0.3) ? [fillTemplate(random.pick(HEADLINES), '', random)] : []
  const notes = random.happens(0.25) ? random.shuffle(FILLERS).slice(0, 3) : []
  const blocks = [
    ...headline.map((text) => createBlock('heading', text, random, { level: 2 })),
    ...paragraphs.map((sentences) => createBlock('paragraph', sentences.join(' '), random)),
    ...notes.map((template) => createBlock('bulletListItem', fillTemplate(template, '', random), random)),
  ]
  const entry: EntryRow = {
    ...syncColumns,
    id: entryId,
    entry_date: date,
    content: JSON.stringify(blocks),
    is_finished: !isDraft,
    word_count: blocks.flatMap(({ content }) => content[0].text.split(' ')).length,
  }

  const day: DiaryDay = { entry, moments: [], relations: [], quotes: [] }
  if (isDraft) return day
  for (const [index, sceneThreads] of scenes.entries()) {
    const sentences = paragraphs[index] as string[]
    const moment = createMoment(entry, sceneThreads[0] as Thread, sentences, random)
    moment.content = linkThreadName(moment.content ?? '', sceneThreads)
    day.moments.push(moment)
    for (const thread of sceneThreads) day.relations.push(createRelation(moment, thread, random))
    if (random.happens(0.4)) {
      day.quotes.push({ ...syncColumns, id: random.uuid(), moment_id: moment.id, content: random.pick(sentences) })
    }
  }
  return day
}

function writeSentences(thread: Thread, count: number, random: Chance): string[] {
  const templates = [...random.shuffle(SENTENCES[thread.kind]).slice(0, count), random.pick(FILLERS)]
  return templates.map((template) => fillTemplate(template, thread.name, random))
}

function createMoment(entry: EntryRow, mainThread: Thread, sentences: string[], random: Chance): MomentRow {
  const significance = random.between(0, 100)
  return {
    id: random.uuid(),
    entry_id: entry.id,
    date: entry.entry_date,
    name: fillTemplate(random.pick(MOMENT_NAMES[mainThread.kind]), mainThread.name, random),
    summary: fillTemplate(random.pick(SUMMARIES), mainThread.name, random),
    content: sentences.join(' '),
    description: null,
    legacy_type: null,
    legacy_importance: 0.2,
    significance: significance > 85 ? 'high' : significance > 50 ? 'medium' : 'low',
    significance_score: significance / 100,
    emotion_tags: random.shuffle(EMOTIONS).slice(0, random.between(1, 3)),
    enrichment_status: 'enriched',
    enrichment_scope: 'all',
    enrichment_revision: 1,
    discovery_status: 'done',
    linking_status: 'done',
    updated_at: entry.updated_at,
    deleted_at: null,
    sync_status: 'synced',
  }
}

/** Makes the name of the first thread a link to all threads of the moment, as the analysis does. */
function linkThreadName(text: string, threads: Thread[]): string {
  return text.replace(
    threads[0]?.name ?? '',
    (name) => `[${name}](${createMomentThreadHref(threads.map(({ id }) => id))})`,
  )
}

function createRelation(moment: MomentRow, thread: Thread, random: Chance): RelationRow {
  return {
    id: random.uuid(),
    moment_id: moment.id,
    thread_id: thread.id,
    entry_id: moment.entry_id,
    significance_score: random.between(0, 100) / 100,
    tags: random.happens(0.3) ? [random.pick(RELATION_TAGS)] : [],
    updated_at: moment.updated_at,
    deleted_at: null,
    sync_status: 'synced',
  }
}

/** Returns a block as the editor stores it. */
function createBlock(type: string, text: string, random: Chance, props = {}) {
  return {
    id: random.uuid(),
    type,
    props: { textColor: 'default', backgroundColor: 'default', textAlignment: 'left', ...props },
    content: [{ type: 'text', text, styles: {} }] as const,
    children: [],
  }
}

function fillTemplate(template: string, thread: string, random: Chance): string {
  const text = template.replace(/\{(\w+)\}/g, (_placeholder, name: string) =>
    name === 'thread' ? thread : random.pick(SLOTS[name] ?? ['']),
  )
  return text.charAt(0).toUpperCase() + text.slice(1)
}

function createThreads({ days, threads: count }: DiarySize, firstDay: number, random: Chance): Thread[] {
  const createSubjects = (
    kind: ThreadKind,
    firstParts: readonly string[],
    secondParts: readonly string[],
    share: number,
  ) =>
    random
      .shuffle(firstParts.flatMap((first) => secondParts.map((second) => `${first} ${second}`)))
      .slice(0, Math.round(count * share))
      .map((name) => ({ kind, name }))
  const subjects = random.shuffle([
    ...createSubjects('RELATIONSHIP', FIRST_NAMES, LAST_NAMES, 0.4),
    ...createSubjects('WORK', CLIENTS, DELIVERABLES, 0.35),
    ...createSubjects('INTEREST', HOBBIES, REGIONS, 0.15),
    ...createSubjects('HEALTH', BODY_PARTS, HEALTH_MATTERS, 0.1),
  ])
  return subjects.map(({ kind, name }, index) => {
    const beginsOn =
      index < LASTING_THREADS ? 0 : Math.floor(((index - LASTING_THREADS) * (days - 10)) / subjects.length)
    const startedAt = new Date(firstDay + beginsOn * DAY_MS).toISOString()
    return {
      kind,
      // The people of lasting threads are called by their first names.
      name: kind === 'RELATIONSHIP' && index < LASTING_THREADS ? (FIRST_NAMES[index] as string) : name,
      beginsOn,
      endsOn: index < LASTING_THREADS ? days : beginsOn + random.between(5, 90),
      id: random.uuid(),
      type: kind,
      summary: fillTemplate(
        '{thread} has been part of this journal for a while. Often there is {food}, often {small}.',
        name,
        random,
      ),
      summary_moment_count: 0,
      updated_at: startedAt,
      deleted_at: null,
      sync_status: 'synced',
    }
  })
}
