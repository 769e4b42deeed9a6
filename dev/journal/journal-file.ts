import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import type { EntryAnalysisRow, EntryRow, PinnedItemRow } from '#db/records/journal.ts'
import type { MomentEmbeddingRow, MomentRow, ThreadRow } from '#db/records/memory.ts'
import { toStoredRow } from '#db/records/stored.ts'
import type { Tables } from '#db/records/tables.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { type Connection, openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { CURRENT_ENTRY_ANALYSIS_VERSION } from '#main/db-ops/analysis-version.ts'
import { CURRENT_EMBEDDING, encodeFloat32Vector } from '#main/db-ops/moment-embeddings.ts'
import { formatMomentEmbeddingDocument } from '#services/ai/embeddings.ts'
import { embedText } from '../ai-proxy/answers/embeddings.ts'
import { createInsertStatement } from '../test-journal-file.ts'
import { createChapter, type LinkedMoment } from './chapters.ts'
import { createDiary, type DiaryDay, type DiarySize, splitRandomly } from './diary.ts'
import { addImageToDay, type ImageRows } from './images.ts'
import { createSeededRandom, type SeededRandom } from './random.ts'
import { createReflection } from './reflections.ts'

interface JournalSize extends DiarySize {
  chats: number
  messages: number
  /** Number of questions in the longest chat. Each of them has a long reply. */
  longestChatExchanges: number
}

/** The journal with which the speed of all lists, searches and deletions is measured. */
const TEN_YEARS: JournalSize = {
  seed: 1,
  lastDay: '2026-12-30',
  days: 3650,
  moments: 30_000,
  threads: 2000,
  images: 5000,
  chats: 2000,
  messages: 36_000,
  longestChatExchanges: 250,
}

const SETTINGS = {
  first_day_of_week: 'monday',
  spellchecker_languages: '["en-GB"]',
  display_name: 'Alma',
  local_scope: 'settings',
} as const

type EntryKey = Pick<EntryRow, 'id' | 'entry_date'>
type Pin = Pick<PinnedItemRow, 'item_type' | 'moment_id' | 'thread_id' | 'entry_date'>

export function createSampleJournalFile(path: string, databaseKeyHex: string, size: JournalSize = TEN_YEARS): void {
  const connection = openEncryptedDatabase(path, databaseKeyHex)
  runMigrations(connection, MIGRATIONS)
  connection.pragma('synchronous = off')
  connection.transaction(() => withoutTriggers(connection, () => writeSampleJournal(connection, size)))()
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
}

function writeSampleJournal(connection: Connection, size: JournalSize) {
  const insert = createRowInserter(connection)
  const { threads, days } = createDiary(size)
  for (const thread of threads) insert('threads', thread)

  const random = createSeededRandom(size.seed + 1)
  const imagesPerDay = spreadImages(size, random)
  const threadsById = new Map(threads.map((thread) => [thread.id, thread]))
  const entries: EntryKey[] = []
  const moments: LinkedMoment[] = []
  for (const day of days) {
    const { id, entry_date } = day.entry
    const dayIndex = entries.length
    const images = Array.from({ length: imagesPerDay[dayIndex] ?? 0 }, () => addImageToDay(day, random))
    insertDay(day, images, insert, random)
    entries.push({ id, entry_date })
    moments.push(...getLinkedMoments(day, images, threadsById))
  }

  updateThreadTimes(connection)
  writeChapters(moments, size, insert)
  writeChats(entries, moments, size, insert)

  const syncColumns = { updated_at: `${size.lastDay}T08:00:00.000Z`, deleted_at: null, sync_status: 'synced' } as const
  for (const [position, pin] of choosePins(threads, entries, moments).entries()) {
    insert('pinned_items', { ...syncColumns, ...pin, id: random.uuid(), chat_id: null, position })
  }
  insert('settings', { ...syncColumns, ...SETTINGS, id: random.uuid() })
}

/** Returns how many images each day has. */
function spreadImages({ images, days }: JournalSize, random: SeededRandom): number[] {
  const imagesPerDay = Array<number>(days).fill(0)
  for (let image = 0; image < images; image++) {
    const day = random.between(0, days - 1)
    imagesPerDay[day] = (imagesPerDay[day] as number) + 1
  }
  return imagesPerDay
}

function insertDay(
  { entry, moments, relations, quotes }: DiaryDay,
  images: ImageRows[],
  insert: Insert,
  random: SeededRandom,
) {
  insert('entries', entry)
  if (entry.is_finished) insert('entry_analysis', createAnalysis(entry, random.uuid()))
  for (const moment of moments) {
    insert('moments', moment)
    insert('moment_embeddings', createEmbedding(moment, random.uuid()))
  }
  for (const relation of relations) insert('relations', relation)
  for (const quote of quotes) insert('quotes', quote)
  for (const { image, links } of images) {
    insert('entry_attachments', image)
    if (links) insert('moment_attachments', links.moment)
    if (links) insert('thread_attachments', links.thread)
  }
}

function createAnalysis({ id: entry_id, updated_at, deleted_at, sync_status }: EntryRow, id: string): EntryAnalysisRow {
  const version = CURRENT_ENTRY_ANALYSIS_VERSION
  return { id, entry_id, status: 'done', error: null, version, updated_at, deleted_at, sync_status }
}

/** Returns the moments of a day together with their threads and images. Chapters are written from this data. */
function getLinkedMoments(
  { moments, relations }: DiaryDay,
  images: ImageRows[],
  threadsById: Map<string, ThreadRow>,
): LinkedMoment[] {
  return moments.map((moment) => {
    const momentRelations = relations.filter(({ moment_id }) => moment_id === moment.id)
    const momentImages = images.filter(({ links }) => links?.moment.moment_id === moment.id)
    return {
      moment,
      threads: momentRelations.map(({ thread_id }) => threadsById.get(thread_id) as ThreadRow),
      imageIds: momentImages.map(({ image }) => image.id),
    }
  })
}

const PINNED_DAY_OF_YEAR = '06-21'

/** Pins four threads, and the entry and the first moment of each 21 June. */
function choosePins(threads: ThreadRow[], entries: EntryKey[], moments: LinkedMoment[]): Pin[] {
  const noTarget = { moment_id: null, thread_id: null, entry_date: null }
  const pins: Pin[] = threads.slice(0, 4).map(({ id }) => ({ ...noTarget, item_type: 'thread', thread_id: id }))
  const pinnedEntries = entries.filter(({ entry_date }) => entry_date.endsWith(PINNED_DAY_OF_YEAR))
  for (const { entry_date } of pinnedEntries) {
    pins.push({ ...noTarget, item_type: 'entry', entry_date })
    const firstMoment = moments.find(({ moment }) => moment.date === entry_date)?.moment
    if (firstMoment) pins.push({ ...noTarget, item_type: 'moment', moment_id: firstMoment.id })
  }
  return pins
}

function createEmbedding({ id: moment_id, name, summary, updated_at }: MomentRow, id: string): MomentEmbeddingRow {
  const vector = encodeFloat32Vector(embedText(formatMomentEmbeddingDocument(name, summary)))
  const synced = { updated_at, deleted_at: null, sync_status: 'synced' } as const
  return { id, moment_id, ...CURRENT_EMBEDDING, status: 'ready', vector, ...synced }
}

/** All entries and moments are written before this time of the day. */
const END_OF_DAY = 'T23:00:00.000Z'

/** Gives each thread a later `updated_at` than its last moment. Otherwise its profile would count as outdated. */
function updateThreadTimes(connection: Connection) {
  connection.exec(`
    update threads set updated_at = substr(latest, 1, 10) || '${END_OF_DAY}'
    from (select thread_id, max(updated_at) as latest from relations group by thread_id) where thread_id = id`)
}

/** Creates a chapter for each month that has ended before the last day. */
function writeChapters(moments: LinkedMoment[], { seed, lastDay }: JournalSize, insert: Insert) {
  const random = createSeededRandom(seed + 2)
  const currentMonth = lastDay.slice(0, 7)
  const months = new Set(moments.map(({ moment }) => moment.date.slice(0, 7)))
  for (const month of months) {
    if (month >= currentMonth) continue
    const monthMoments = moments.filter(({ moment }) => moment.date.startsWith(month))
    insert('syntheses', createChapter(month, monthMoments, random))
  }
}

function writeChats(entries: EntryKey[], linkedMoments: LinkedMoment[], size: JournalSize, insert: Insert) {
  const random = createSeededRandom(size.seed + 3)
  const moments = linkedMoments.map(({ moment }) => moment)
  for (const { position, ...length } of planChats(size, random)) {
    const entry = entries[Math.ceil(position * entries.length) - 1] as EntryKey
    const pastMoments = moments.slice(0, Math.ceil(position * moments.length))
    const { chat, messages } = createReflection(entry, pastMoments, length, random)
    insert('chats', chat)
    for (const message of messages) insert('chat_messages', message)
  }
}

interface PlannedChat {
  /** Number of questions. Each has one reply. */
  exchanges: number
  /** Number of moments that each reply cites. */
  sources: number
  /** Where the chat's day is in the journal, from 0 (the first day) to 1 (the last day). */
  position: number
}

/** Spreads the chats evenly over all days of the journal. The longest chat is on the last day. */
function planChats({ chats, messages, longestChatExchanges }: JournalSize, random: SeededRandom): PlannedChat[] {
  const otherChats = chats - 1
  const exchangeCounts = splitRandomly(messages / 2 - longestChatExchanges, otherChats, random)
  return [
    ...exchangeCounts.map((exchanges, index) => ({ exchanges, sources: 3, position: (index + 1) / chats })),
    { exchanges: longestChatExchanges, sources: 12, position: 1 },
  ]
}

type Insert = ReturnType<typeof createRowInserter>

/**
 * Returns a function that inserts rows. It prepares one statement per table, with the columns of the first row, so all
 * rows of a table must have the same columns.
 */
function createRowInserter(connection: Connection) {
  const statements = new Map<string, ReturnType<Connection['prepare']>>()
  return <Table extends keyof Tables>(table: Table, row: Tables[Table]) => {
    let statement = statements.get(table)
    if (!statement) {
      statement = connection.prepare(createInsertStatement(table, row))
      statements.set(table, statement)
    }
    statement.run(toStoredRow(row))
  }
}

/**
 * Removes all triggers while `write` inserts rows, because this is much faster. Afterwards, it fills the full-text
 * indexes, which the triggers would have updated row by row. The table `change_logs`, to which the triggers would also
 * have added rows, stays empty.
 */
function withoutTriggers(connection: Connection, write: () => void) {
  const triggers = connection
    .prepare<[], { name: string; sql: string }>("select name, sql from sqlite_schema where type = 'trigger'")
    .all()
  for (const { name } of triggers) connection.exec(`drop trigger ${name}`)
  write()
  for (const index of ['moments_fts', 'chats_fts', 'chat_messages_fts']) {
    connection.exec(`insert into ${index} (${index}) values ('rebuild')`)
  }
  for (const { sql } of triggers) connection.exec(sql)
}
