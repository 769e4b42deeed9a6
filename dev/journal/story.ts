/** Ten years of somebody's days, made up from a seed. Threads come and go; a few last the whole time. */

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
} from './words.ts'

export interface StorySize {
  seed: number
  /** The last of the days, "YYYY-MM-DD"; the others lead up to it without a gap. */
  lastDay: string
  /**
   * Includes the drafts at the end, so it must be greater than `DRAFTS`.
   */
  days: number
  /**
   * Exactly this many moment rows are created. The scenes of the drafts come on top and get no
   * rows.
   */
  moments: number
  /**
   * A target: the share of each kind is rounded separately. 203 gives 81 + 71 + 30 + 20 = 202, if
   * there are enough names to combine.
   */
  threads: number
  images: number
}

/**
 * The three lists are empty for a draft. `illustrate` changes `entry.content` in place, so an
 * entry must be stored after its picture is added.
 */
export interface StoryDay {
  entry: EntryRow
  moments: MomentRow[]
  relations: RelationRow[]
  quotes: QuoteRow[]
}

type ThreadKind = keyof typeof SENTENCES
/**
 * `from` and `until` are day numbers, where 0 is the first day of the story, and both days are
 * included. They only serve the casting and never reach the rows.
 */
type Thread = ThreadRow & { kind: ThreadKind; name: string; from: number; until: number }

const DAY = 24 * 60 * 60 * 1000
/** Threads that last for years, and that most moments are about. */
const LASTING_THREADS = 40
/** Two on average. */
const THREADS_OF_A_MOMENT = [1, 2, 3, 2]
/** The last days are still being written, so nothing has been drawn from them yet. */
const DRAFTS = 3

export function createStory(size: StorySize): { threads: ThreadRow[]; days: Iterable<StoryDay> } {
  const chance = createChance(size.seed)
  // Both ends count, hence the minus one: 10 days up to 2024-01-10 begin on 2024-01-01. Dates
  // without a time are parsed as UTC, so no day is ever 23 or 25 hours long.
  const firstDay = Date.parse(size.lastDay) - (size.days - 1) * DAY
  const threads = createThreads(size, firstDay, chance)
  const rows = threads.map(({ kind, from, until, ...row }) => row)
  // The threads are complete at this point, but the days are made one by one while the caller
  // iterates. They come from a generator, so they can be read only once.
  return { threads: rows, days: tellDays(size, firstDay, threads, chance) }
}

function* tellDays(size: StorySize, firstDay: number, threads: Thread[], chance: Chance): Generator<StoryDay> {
  const scenesADay = [...spread(size.moments, size.days - DRAFTS, chance), ...Array<number>(DRAFTS).fill(2)]
  const threadsOn = castThreads(threads, chance)
  // Counts on across the days. If it began again each day, short days would only use the start of
  // `THREADS_OF_A_MOMENT`, and the average would no longer be two.
  let moment = 0
  for (const [day, count] of scenesADay.entries()) {
    const date = new Date(firstDay + day * DAY).toISOString().slice(0, 10)
    const scenes = Array.from({ length: count }, () => {
      return threadsOn(day, THREADS_OF_A_MOMENT[moment++ % THREADS_OF_A_MOMENT.length] as number)
    })
    yield tellDay(date, scenes, day >= size.days - DRAFTS, chance)
  }
}

/** Some days are long and some short; the sum comes out exactly. */
export function spread(total: number, days: number, chance: Chance): number[] {
  // The number of moments before a day, if they were spread evenly. 10 moments over 4 days give 0,
  // 2, 5, 7, 10, so the counts are 2, 3, 2, 3.
  const upTo = (day: number) => Math.floor((day * total) / days)
  const counts = Array.from({ length: days }, (_, day) => upTo(day + 1) - upTo(day))
  // Moves moments within pairs of days, which keeps the sum. `room` keeps both counts from going
  // below zero: 2 and 3 can become anything from 0 and 5 to 4 and 1. With an odd number of days,
  // the last one stays as it is.
  for (let day = 0; day + 1 < days; day += 2) {
    const room = Math.min(5, counts[day] as number, counts[day + 1] as number)
    const longer = chance.between(-room, room)
    counts[day] = (counts[day] as number) + longer
    counts[day + 1] = (counts[day + 1] as number) - longer
  }
  return counts
}

/** Chooses what a moment is about. Every thread has its first moment on the day it begins. */
function castThreads(threads: Thread[], chance: Chance) {
  // Relies on the order from `createThreads`: the lasting threads first, then the others by the
  // day they begin.
  const lasting = threads.slice(0, LASTING_THREADS)
  const waiting = threads.slice(LASTING_THREADS)
  let passing: Thread[] = []
  return (day: number, wanted: number): Thread[] => {
    // Threads that have ended are dropped for good, so the days must be asked for in ascending
    // order.
    passing = passing.filter(({ until }) => until >= day)
    const about = new Set<Thread>()
    // The set ignores a thread that is picked twice, and the loop tries again. It would never end
    // with fewer different threads to pick from than `wanted`.
    while (about.size < wanted) {
      // Looking at the first one is enough, since they wait in order of `from`. Newcomers go
      // before random picks, so a newcomer becomes the main thread of its scene.
      if (waiting[0] && waiting[0].from <= day) {
        const newcomer = waiting.shift() as Thread
        passing.push(newcomer)
        about.add(newcomer)
      } else {
        // As long as fewer than five passing threads are open, only lasting ones are picked, so
        // that the same few passing ones don't fill every scene.
        about.add(chance.pick(passing.length < 5 || chance.happens(0.55) ? lasting : passing))
      }
    }
    return [...about]
  }
}

function tellDay(date: string, scenes: Thread[][], isDraft: boolean, chance: Chance): StoryDay {
  const entryId = chance.uuid()
  const written: SyncColumns = {
    updated_at: `${date}T21:${chance.between(10, 59)}:${chance.between(10, 59)}.000Z`,
    deleted_at: null,
    sync_status: isDraft ? 'dirty' : 'synced',
  }
  // A scene about one thread gets up to four sentences, one about two threads up to six, because
  // `tellOf` adds a filler for each thread.
  const paragraphs = scenes.map((about) =>
    about.flatMap((thread) => tellOf(thread, about.length === 1 ? 3 : 2, chance)),
  )
  const headline = chance.happens(0.3) ? [fill(chance.pick(HEADLINES), '', chance)] : []
  const notes = chance.happens(0.25) ? chance.shuffled(FILLERS).slice(0, 3) : []
  const blocks = [
    ...headline.map((text) => block('heading', text, chance, { level: 2 })),
    ...paragraphs.map((sentences) => block('paragraph', sentences.join(' '), chance)),
    ...notes.map((line) => block('bulletListItem', fill(line, '', chance), chance)),
  ]
  const entry: EntryRow = {
    ...written,
    id: entryId,
    entry_date: date,
    content: JSON.stringify(blocks),
    is_finished: !isDraft,
    word_count: blocks.flatMap(({ content }) => content[0].text.split(' ')).length,
  }

  const day: StoryDay = { entry, moments: [], relations: [], quotes: [] }
  if (isDraft) return day
  // `scenes` and `paragraphs` have the same order, so the index finds the sentences that were
  // written for a scene.
  for (const [scene, about] of scenes.entries()) {
    const sentences = paragraphs[scene] as string[]
    const moment = drawMoment(entry, about[0] as Thread, sentences, chance)
    // Only the moment gets the link. The paragraph in the entry was stored before and stays plain
    // text.
    moment.content = linkName(moment.content ?? '', about)
    day.moments.push(moment)
    for (const thread of about) day.relations.push(relate(moment, thread, chance))
    if (chance.happens(0.4)) {
      // Taken from the sentences of the paragraph, so the quote occurs word for word in the entry.
      day.quotes.push({ ...written, id: chance.uuid(), moment_id: moment.id, content: chance.pick(sentences) })
    }
  }
  return day
}

function tellOf(thread: Thread, count: number, chance: Chance): string[] {
  // Shuffling before cutting means that no line is used twice for a thread in one scene.
  const lines = [...chance.shuffled(SENTENCES[thread.kind]).slice(0, count), chance.pick(FILLERS)]
  return lines.map((line) => fill(line, thread.name, chance))
}

function drawMoment(entry: EntryRow, main: Thread, sentences: string[], chance: Chance): MomentRow {
  // One number gives both columns, so they always agree: 86 is "high" with a score of 0.86, 85 is
  // "medium", 50 is "low".
  const significance = chance.between(0, 100)
  return {
    id: chance.uuid(),
    entry_id: entry.id,
    date: entry.entry_date,
    name: fill(chance.pick(MOMENT_NAMES[main.kind]), main.name, chance),
    summary: fill(chance.pick(SUMMARIES), main.name, chance),
    content: sentences.join(' '),
    description: null,
    legacy_type: null,
    legacy_importance: 0.2,
    significance: significance > 85 ? 'high' : significance > 50 ? 'medium' : 'low',
    significance_score: significance / 100,
    emotion_tags: chance.shuffled(EMOTIONS).slice(0, chance.between(1, 3)),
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

/** As analysis does: the words that name a thread lead to it, and to all that the scene is about. */
function linkName(text: string, threads: Thread[]): string {
  // Links only the first place where the main thread is named, and leaves the text unchanged if
  // the name isn't found. The link text is that one name, while the address holds the ids of all
  // threads of the scene.
  return text.replace(
    threads[0]?.name ?? '',
    (name) => `[${name}](${createMomentThreadHref(threads.map(({ id }) => id))})`,
  )
}

function relate(moment: MomentRow, thread: Thread, chance: Chance): RelationRow {
  return {
    id: chance.uuid(),
    moment_id: moment.id,
    thread_id: thread.id,
    entry_id: moment.entry_id,
    significance_score: chance.between(0, 100) / 100,
    tags: chance.happens(0.3) ? [chance.pick(RELATION_TAGS)] : [],
    updated_at: moment.updated_at,
    deleted_at: null,
    sync_status: 'synced',
  }
}

/** As the editor stores it. */
function block(type: string, text: string, chance: Chance, props = {}) {
  return {
    id: chance.uuid(),
    type,
    props: { textColor: 'default', backgroundColor: 'default', textAlignment: 'left', ...props },
    content: [{ type: 'text', text, styles: {} }] as const,
    children: [],
  }
}

function fill(line: string, thread: string, chance: Chance): string {
  // Each slot is drawn anew, even if its name occurs twice in a line. A name that `SLOTS` doesn't
  // know becomes empty text.
  const text = line.replace(/\{(\w+)\}/g, (_slot, name: string) =>
    name === 'thread' ? thread : chance.pick(SLOTS[name] ?? ['']),
  )
  // A slot can open the line, and its words may be in lower case.
  return text.charAt(0).toUpperCase() + text.slice(1)
}

function createThreads({ days, threads: count }: StorySize, firstDay: number, chance: Chance): Thread[] {
  // Pairs every first part with every second part, then keeps a random share. Three by four parts
  // allow at most 12 threads of that kind.
  const combine = (kind: ThreadKind, first: readonly string[], second: readonly string[], share: number) =>
    chance
      .shuffled(first.flatMap((one) => second.map((other) => `${one} ${other}`)))
      .slice(0, Math.round(count * share))
      .map((name) => ({ kind, name }))
  // Shuffled again, so that the lasting threads, which are simply the first ones, are of mixed
  // kinds.
  const subjects = chance.shuffled([
    ...combine('RELATIONSHIP', FIRST_NAMES, LAST_NAMES, 0.4),
    ...combine('WORK', CLIENTS, DELIVERABLES, 0.35),
    ...combine('INTEREST', HOBBIES, REGIONS, 0.15),
    ...combine('HEALTH', BODY_PARTS, HEALTH_MATTERS, 0.1),
  ])
  return subjects.map(({ kind, name }, index) => {
    // Spreads the later threads evenly and in ascending order, which `castThreads` needs. With
    // 3650 days and 200 threads, index 120 begins on day 80 * 3640 / 200 = 1456. Taking off ten
    // days keeps new threads from beginning among the drafts, where they would get no moment.
    const from = index < LASTING_THREADS ? 0 : Math.floor(((index - LASTING_THREADS) * (days - 10)) / subjects.length)
    const began = new Date(firstDay + from * DAY).toISOString()
    return {
      kind,
      // The closest people go by their first names.
      name: kind === 'RELATIONSHIP' && index < LASTING_THREADS ? (FIRST_NAMES[index] as string) : name,
      from,
      until: index < LASTING_THREADS ? days : from + chance.between(5, 90),
      id: chance.uuid(),
      type: kind,
      summary: fill(
        '{thread} has been part of this journal for a while. Often there is {food}, often {small}.',
        name,
        chance,
      ),
      summary_moment_count: 0,
      updated_at: began,
      deleted_at: null,
      sync_status: 'synced',
    }
  })
}
