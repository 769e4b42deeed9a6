/** Ten years of somebody's days, made up from a seed. Threads come and go; a few last the whole time. */

import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow, QuoteRow, RelationRow, ThreadRow } from '#db/records/memory.ts'
import { type Chance, createChance } from './chance.ts'
import {
  BODY_PARTS,
  CLIENTS,
  DELIVERABLES,
  EMOTIONS,
  FILLERS,
  FIRST_NAMES,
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
  days: number
  moments: number
  threads: number
}

export interface StoryDay {
  entry: EntryRow
  moments: MomentRow[]
  relations: RelationRow[]
  quotes: QuoteRow[]
}

type ThreadKind = keyof typeof SENTENCES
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
  const firstDay = Date.parse(size.lastDay) - (size.days - 1) * DAY
  const threads = createThreads(size, firstDay, chance)
  const rows = threads.map(({ kind, from, until, ...row }) => row)
  return { threads: rows, days: tellDays(size, firstDay, threads, chance) }
}

function* tellDays(size: StorySize, firstDay: number, threads: Thread[], chance: Chance): Generator<StoryDay> {
  const scenesADay = [...spread(size.moments, size.days - DRAFTS, chance), ...Array<number>(DRAFTS).fill(2)]
  const threadsOn = castThreads(threads, chance)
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
function spread(total: number, days: number, chance: Chance): number[] {
  const upTo = (day: number) => Math.floor((day * total) / days)
  const counts = Array.from({ length: days }, (_, day) => upTo(day + 1) - upTo(day))
  for (let day = 0; day + 1 < days; day += 2) {
    const longer = chance.between(-5, 5)
    counts[day] = (counts[day] as number) + longer
    counts[day + 1] = (counts[day + 1] as number) - longer
  }
  return counts
}

/** Chooses what a moment is about. Every thread has its first moment on the day it begins. */
function castThreads(threads: Thread[], chance: Chance) {
  const lasting = threads.slice(0, LASTING_THREADS)
  const waiting = threads.slice(LASTING_THREADS)
  let passing: Thread[] = []
  return (day: number, wanted: number): Thread[] => {
    passing = passing.filter(({ until }) => until >= day)
    const about = new Set<Thread>()
    while (about.size < wanted) {
      if (waiting[0] && waiting[0].from <= day) {
        const newcomer = waiting.shift() as Thread
        passing.push(newcomer)
        about.add(newcomer)
      } else {
        about.add(chance.pick(passing.length < 5 || chance.happens(0.55) ? lasting : passing))
      }
    }
    return [...about]
  }
}

function tellDay(date: string, scenes: Thread[][], isDraft: boolean, chance: Chance): StoryDay {
  const written = {
    updated_at: `${date}T21:${String(chance.between(10, 59))}:${String(chance.between(10, 59))}.000Z`,
    deleted_at: null,
    sync_status: isDraft ? 'dirty' : 'synced',
  } as const
  const entryId = chance.uuid()
  const told: StoryDay = { entry: {} as EntryRow, moments: [], relations: [], quotes: [] }
  const blocks: object[] = []
  let words = 0
  const write = (type: string, text: string, props = {}) => {
    blocks.push(block(chance.uuid(), type, text, props))
    words += text.split(/\s+/).length
  }

  if (chance.happens(0.3))
    write('heading', fill(chance.pick(['{weather}', 'Today: {small}', 'A day for {food}']), '', chance), { level: 2 })
  for (const about of scenes) {
    const sentences = about.flatMap((thread) => [
      ...chance
        .shuffled(SENTENCES[thread.kind])
        .slice(0, about.length === 1 ? 3 : 2)
        .map((line) => fill(line, thread.name, chance)),
      fill(chance.pick(FILLERS), thread.name, chance),
    ])
    write('paragraph', sentences.join(' '))

    const main = about[0] as Thread
    const significance = chance.next()
    const moment: MomentRow = {
      ...written,
      id: chance.uuid(),
      entry_id: entryId,
      date,
      name: fill(chance.pick(MOMENT_NAMES[main.kind]), main.name, chance),
      summary: fill(chance.pick(SUMMARIES), main.name, chance),
      content: sentences.join(' '),
      description: null,
      legacy_type: null,
      legacy_importance: 0.2,
      significance: significance > 0.85 ? 'high' : significance > 0.5 ? 'medium' : 'low',
      significance_score: Math.round(significance * 100) / 100,
      emotion_tags: chance.shuffled(EMOTIONS).slice(0, chance.between(1, 3)),
      enrichment_status: 'enriched',
      enrichment_scope: 'all',
      enrichment_revision: 1,
      discovery_status: 'done',
      linking_status: 'done',
    }
    if (isDraft) continue
    told.moments.push(moment)
    for (const thread of about) {
      told.relations.push({
        ...written,
        id: chance.uuid(),
        moment_id: moment.id,
        thread_id: thread.id,
        entry_id: entryId,
        significance_score: Math.round(chance.next() * 100) / 100,
        tags: chance.happens(0.3) ? [chance.pick(RELATION_TAGS)] : [],
      })
    }
    if (chance.happens(0.4)) {
      told.quotes.push({ ...written, id: chance.uuid(), moment_id: moment.id, content: chance.pick(sentences) })
    }
  }
  if (chance.happens(0.25)) {
    for (const line of chance.shuffled(FILLERS).slice(0, 3)) write('bulletListItem', fill(line, '', chance))
  }

  told.entry = {
    ...written,
    id: entryId,
    entry_date: date,
    content: JSON.stringify(blocks),
    is_finished: !isDraft,
    word_count: words,
  }
  return told
}

/** As the editor stores it. */
function block(id: string, type: string, text: string, props: object) {
  return {
    id,
    type,
    props: { textColor: 'default', backgroundColor: 'default', textAlignment: 'left', ...props },
    content: [{ type: 'text', text, styles: {} }],
    children: [],
  }
}

function fill(line: string, thread: string, chance: Chance): string {
  const text = line.replace(/\{(\w+)\}/g, (_slot, name: string) =>
    name === 'thread' ? thread : chance.pick(SLOTS[name] ?? ['']),
  )
  return text.charAt(0).toUpperCase() + text.slice(1)
}

function createThreads({ days, threads: count }: StorySize, firstDay: number, chance: Chance): Thread[] {
  const combine = (kind: ThreadKind, first: readonly string[], second: readonly string[], share: number) =>
    chance
      .shuffled(first.flatMap((one) => second.map((other) => `${one} ${other}`)))
      .slice(0, Math.round(count * share))
      .map((name) => ({ kind, name }))
  const subjects = chance.shuffled([
    ...combine('RELATIONSHIP', FIRST_NAMES, LAST_NAMES, 0.4),
    ...combine('WORK', CLIENTS, DELIVERABLES, 0.35),
    ...combine('INTEREST', HOBBIES, REGIONS, 0.15),
    ...combine('HEALTH', BODY_PARTS, HEALTH_MATTERS, 0.1),
  ])
  return subjects.map(({ kind, name }, index) => {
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
