/**
 * Creates the days and threads of a sample journal. Most threads last for some weeks, and a few from the first to the
 * last day. The same seed always creates the same journal.
 */

import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow, QuoteRow, RelationRow, ThreadRow } from '#db/records/memory.ts'
import { createMomentThreadHref } from '#shared/moment-thread-links.ts'
import { createSeededRandom, type SeededRandom } from './random.ts'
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
  /** The last day of the diary, as "YYYY-MM-DD". The diary has an entry for every day up to this one. */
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
/** `beginsOn` and `endsOn` are days of the journal, counted from 0. */
type Thread = ThreadRow & { kind: ThreadKind; name: string; beginsOn: number; endsOn: number }

const DAY_MS = 24 * 60 * 60 * 1000
/** Number of threads that last from the first to the last day of the journal. Most moments are about these threads. */
const LASTING_THREADS = 40
/** How many threads each of the first four moments is about. The numbers repeat for the following moments. */
const THREADS_PER_MOMENT = [1, 2, 3, 2]
/** Number of days at the end that are still drafts. They haven't been analysed, so they have no moments. */
const DRAFT_DAYS = 3

/**
 * The kinds of threads. A thread's name combines one item from each of the two lists in `names`. `share` says how many
 * of all threads are of this kind.
 */
const THREAD_KINDS = [
  { kind: 'RELATIONSHIP', names: [FIRST_NAMES, LAST_NAMES], share: 0.4 },
  { kind: 'WORK', names: [CLIENTS, DELIVERABLES], share: 0.35 },
  { kind: 'INTEREST', names: [HOBBIES, REGIONS], share: 0.15 },
  { kind: 'HEALTH', names: [BODY_PARTS, HEALTH_MATTERS], share: 0.1 },
] as const
const THREAD_SUMMARY = '{thread} has been part of this journal for a while. Often there is {food}, often {small}.'

export function createDiary(size: DiarySize): { threads: ThreadRow[]; days: Iterable<DiaryDay> } {
  const random = createSeededRandom(size.seed)
  const firstDay = Date.parse(size.lastDay) - (size.days - 1) * DAY_MS
  const threads = createThreads(size, firstDay, random)
  const rows = threads.map(({ kind, beginsOn, endsOn, ...row }) => row)
  return { threads: rows, days: createDays(size, firstDay, threads, random) }
}

function* createDays(size: DiarySize, firstDay: number, threads: Thread[], random: SeededRandom): Generator<DiaryDay> {
  const analysedDays = size.days - DRAFT_DAYS
  const momentsPerDay = [...splitRandomly(size.moments, analysedDays, random), ...Array<number>(DRAFT_DAYS).fill(2)]
  const pickThreads = createThreadPicker(threads, random)
  let momentCount = 0
  for (const [day, count] of momentsPerDay.entries()) {
    const threadsOfMoments: Thread[][] = []
    for (let moment = 0; moment < count; moment++) {
      const threadCount = THREADS_PER_MOMENT[momentCount % THREADS_PER_MOMENT.length] as number
      threadsOfMoments.push(pickThreads(day, threadCount))
      momentCount++
    }
    const date = new Date(firstDay + day * DAY_MS).toISOString().slice(0, 10)
    const isDraft = day >= analysedDays
    yield createDay(date, threadsOfMoments, isDraft, random)
  }
}

/** Splits a total into random numbers, one for each day. Their sum is exactly the total. */
export function splitRandomly(total: number, days: number, random: SeededRandom): number[] {
  const totalBefore = (day: number) => Math.floor((day * total) / days)
  const counts = Array.from({ length: days }, (_, day) => totalBefore(day + 1) - totalBefore(day))
  // The counts are nearly equal so far. Make them vary, but keep their sum: move a random number from one day of each
  // pair to the other.
  for (let day = 0; day + 1 < days; day += 2) {
    const [count, nextCount] = counts.slice(day, day + 2) as [number, number]
    const maxShift = Math.min(5, count, nextCount)
    const shift = random.between(-maxShift, maxShift)
    counts[day] = count + shift
    counts[day + 1] = nextCount - shift
  }
  return counts
}

/**
 * Returns a function that picks random threads for a moment. A new thread is picked as soon as it has begun. Call the
 * function for the days in chronological order.
 */
function createThreadPicker(threads: Thread[], random: SeededRandom) {
  const lastingThreads = threads.slice(0, LASTING_THREADS)
  const futureThreads = threads.slice(LASTING_THREADS)
  let currentThreads: Thread[] = []

  const startNextThread = (day: number): Thread | undefined => {
    const [next] = futureThreads
    if (!next || next.beginsOn > day) return undefined
    futureThreads.shift()
    currentThreads.push(next)
    return next
  }

  const pickCurrentThread = (): Thread => {
    const picksLasting = currentThreads.length < 5 || random.nextBoolean(0.55)
    return random.pick(picksLasting ? lastingThreads : currentThreads)
  }

  return (day: number, count: number): Thread[] => {
    currentThreads = currentThreads.filter(({ endsOn }) => endsOn >= day)
    const picked = new Set<Thread>()
    while (picked.size < count) picked.add(startNextThread(day) ?? pickCurrentThread())
    return [...picked]
  }
}

function createDay(date: string, threadsOfMoments: Thread[][], isDraft: boolean, random: SeededRandom): DiaryDay {
  const id = random.uuid()
  const updated_at = `${date}T21:${random.between(10, 59)}:${random.between(10, 59)}.000Z`
  const paragraphs = threadsOfMoments.map((threads) => {
    const sentencesPerThread = threads.length === 1 ? 3 : 2
    return threads.flatMap((thread) => writeSentences(thread, sentencesPerThread, random))
  })
  const blocks = createBlocks(paragraphs, random)
  const entry: EntryRow = {
    id,
    entry_date: date,
    content: JSON.stringify(blocks),
    is_finished: !isDraft,
    word_count: blocks.flatMap(({ content }) => content[0].text.split(' ')).length,
    updated_at,
    deleted_at: null,
    sync_status: isDraft ? 'dirty' : 'synced',
  }
  const day: DiaryDay = { entry, moments: [], relations: [], quotes: [] }
  if (isDraft) return day
  for (const [index, threads] of threadsOfMoments.entries()) {
    addMoment(day, threads, paragraphs[index] as string[], random)
  }
  return day
}

function createBlocks(paragraphs: string[][], random: SeededRandom) {
  const headings = random.nextBoolean(0.3) ? [fillTemplate(random.pick(HEADLINES), '', random)] : []
  const notes = random.nextBoolean(0.25) ? random.shuffle(FILLERS).slice(0, 3) : []
  return [
    ...headings.map((text) => createBlock('heading', text, random, { level: 2 })),
    ...paragraphs.map((sentences) => createBlock('paragraph', sentences.join(' '), random)),
    ...notes.map((template) => createBlock('bulletListItem', fillTemplate(template, '', random), random)),
  ]
}

function addMoment(day: DiaryDay, threads: Thread[], sentences: string[], random: SeededRandom): void {
  const moment = createMoment(day.entry, threads, sentences, random)
  day.moments.push(moment)
  for (const thread of threads) day.relations.push(createRelation(moment, thread, random))
  if (random.nextBoolean(0.4)) day.quotes.push(createQuote(moment, sentences, random))
}

function writeSentences(thread: Thread, count: number, random: SeededRandom): string[] {
  const templates = [...random.shuffle(SENTENCES[thread.kind]).slice(0, count), random.pick(FILLERS)]
  return templates.map((template) => fillTemplate(template, thread.name, random))
}

function createMoment(entry: EntryRow, threads: Thread[], sentences: string[], random: SeededRandom): MomentRow {
  const [mainThread] = threads as [Thread]
  const score = random.between(0, 100)
  return {
    id: random.uuid(),
    entry_id: entry.id,
    date: entry.entry_date,
    name: fillTemplate(random.pick(MOMENT_NAMES[mainThread.kind]), mainThread.name, random),
    summary: fillTemplate(random.pick(SUMMARIES), mainThread.name, random),
    content: linkThreadName(sentences.join(' '), threads),
    description: null,
    legacy_type: null,
    legacy_importance: 0.2,
    significance: getSignificance(score),
    significance_score: score / 100,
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

function getSignificance(score: number): MomentRow['significance'] {
  if (score > 85) return 'high'
  return score > 50 ? 'medium' : 'low'
}

/** Turns the name of the first thread into a link with the ids of all these threads, as the analysis does. */
function linkThreadName(text: string, threads: Thread[]): string {
  const [firstThread] = threads
  if (!firstThread) return text
  const url = createMomentThreadHref(threads.map(({ id }) => id))
  return text.replace(firstThread.name, (name) => `[${name}](${url})`)
}

function createRelation(moment: MomentRow, thread: Thread, random: SeededRandom): RelationRow {
  return {
    id: random.uuid(),
    moment_id: moment.id,
    thread_id: thread.id,
    entry_id: moment.entry_id,
    significance_score: random.between(0, 100) / 100,
    tags: random.nextBoolean(0.3) ? [random.pick(RELATION_TAGS)] : [],
    updated_at: moment.updated_at,
    deleted_at: null,
    sync_status: 'synced',
  }
}

function createQuote(moment: MomentRow, sentences: string[], random: SeededRandom): QuoteRow {
  return {
    id: random.uuid(),
    moment_id: moment.id,
    content: random.pick(sentences),
    updated_at: moment.updated_at,
    deleted_at: null,
    sync_status: 'synced',
  }
}

/** Returns a block as the editor stores it. */
function createBlock(type: string, text: string, random: SeededRandom, props = {}) {
  return {
    id: random.uuid(),
    type,
    props: { textColor: 'default', backgroundColor: 'default', textAlignment: 'left', ...props },
    content: [{ type: 'text', text, styles: {} }] as const,
    children: [],
  }
}

/** Replaces `{thread}` with the name of the thread, and each other placeholder with a random text of its kind. */
function fillTemplate(template: string, threadName: string, random: SeededRandom): string {
  const text = template.replace(/\{(\w+)\}/g, (_placeholder, name: string) => {
    return name === 'thread' ? threadName : random.pick(SLOTS[name] ?? [''])
  })
  return text.charAt(0).toUpperCase() + text.slice(1)
}

function createThreads({ days, threads: count }: DiarySize, firstDay: number, random: SeededRandom): Thread[] {
  const namedThreads = random.shuffle(THREAD_KINDS.flatMap((kind) => createNamedThreads(kind, count, random)))
  return namedThreads.map(({ kind, name }, index) => {
    const isLasting = index < LASTING_THREADS
    const { beginsOn, endsOn } = isLasting
      ? { beginsOn: 0, endsOn: days }
      : chooseLifetime(index - LASTING_THREADS, namedThreads.length, days, random)
    return {
      kind,
      name: isLasting && kind === 'RELATIONSHIP' ? (FIRST_NAMES[index] as string) : name,
      beginsOn,
      endsOn,
      id: random.uuid(),
      type: kind,
      summary: fillTemplate(THREAD_SUMMARY, name, random),
      summary_moment_count: 0,
      updated_at: new Date(firstDay + beginsOn * DAY_MS).toISOString(),
      deleted_at: null,
      sync_status: 'synced',
    }
  })
}

/** Chooses when a thread begins and ends. The beginnings of all threads are spread evenly over the journal. */
function chooseLifetime(index: number, threadCount: number, days: number, random: SeededRandom) {
  const lastBeginning = days - 10
  const beginsOn = Math.floor((index * lastBeginning) / threadCount)
  return { beginsOn, endsOn: beginsOn + random.between(5, 90) }
}

/**
 * Returns the threads of one kind. Each name is unique and combined from two parts, such as a first and a last name.
 */
function createNamedThreads(
  { kind, names, share }: (typeof THREAD_KINDS)[number],
  threadCount: number,
  random: SeededRandom,
) {
  const [firstParts, secondParts] = names
  const allNames = firstParts.flatMap((first) => secondParts.map((second) => `${first} ${second}`))
  const chosenNames = random.shuffle(allNames).slice(0, Math.round(threadCount * share))
  return chosenNames.map((name) => ({ kind, name }))
}
