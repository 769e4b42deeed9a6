import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import type { EntryRow, PinnedItemRow, SettingsRow } from '#db/records/journal.ts'
import type { MomentEmbeddingRow, MomentRow, ThreadRow } from '#db/records/memory.ts'
import { toStored } from '#db/records/stored.ts'
import type { Tables } from '#db/records/tables.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { type Connection, openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { CURRENT_ENTRY_ANALYSIS_VERSION } from '#main/db-ops/analysis-version.ts'
import { CURRENT_EMBEDDING, encodeFloat32Vector } from '#main/db-ops/moment-embeddings.ts'
import { formatMomentEmbeddingDocument } from '#services/ai/embeddings.ts'
import { vectorOf } from '../ai-proxy/answers/embeddings.ts'
import { insertStatement } from '../made-up-journal.ts'
import { createChance } from './chance.ts'
import { createChapter, type MomentContext } from './chapters.ts'
import { createDiary, type DiarySize, distribute } from './diary.ts'
import { addImageToDay } from './images.ts'
import { createReflection } from './reflections.ts'

interface JournalSize extends DiarySize {
  chats: number
  messages: number
  /** Number of questions and replies in the longest chat. Its replies are long, too. */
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

/** Creates an encrypted file with a sample journal. */
export function createJournalFile(path: string, databaseKeyHex: string, size: JournalSize = TEN_YEARS): void {
  const connection = openEncryptedDatabase(path, databaseKeyHex)
  runMigrations(connection, MIGRATIONS)
  connection.pragma('synchronous = off')
  connection.transaction(() => withoutTriggers(connection, () => writeRows(connection, size)))()
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
}

function writeRows(connection: Connection, size: JournalSize) {
  const insert = createInsert(connection)
  const version = CURRENT_ENTRY_ANALYSIS_VERSION
  const { threads, days } = createDiary(size)
  for (const thread of threads) insert('threads', thread)

  const random = createChance(size.seed + 1)
  const synced = { updated_at: `${size.lastDay}T08:00:00.000Z`, deleted_at: null, sync_status: 'synced' } as const
  const pins: Pick<PinnedItemRow, 'item_type' | 'moment_id' | 'thread_id' | 'entry_date'>[] = []
  const noTarget = { moment_id: null, thread_id: null, entry_date: null }
  for (const thread of threads.slice(0, 4)) pins.push({ ...noTarget, item_type: 'thread', thread_id: thread.id })

  const imageCounts: number[] = []
  for (let image = 0; image < size.images; image++) {
    const day = random.between(0, size.days - 1)
    imageCounts[day] = (imageCounts[day] ?? 0) + 1
  }

  const threadsById = new Map(threads.map((thread) => [thread.id, thread]))
  const momentContexts: MomentContext[] = []
  const entries: Pick<EntryRow, 'id' | 'entry_date'>[] = []
  for (const day of days) {
    const { entry, moments, relations, quotes } = day
    const images = Array.from({ length: imageCounts[entries.length] ?? 0 }, () => addImageToDay(day, random))
    entries.push({ id: entry.id, entry_date: entry.entry_date })
    insert('entries', entry)
    if (entry.is_finished) {
      const { updated_at, deleted_at, sync_status, id: entry_id } = entry
      const analysis = { id: random.uuid(), entry_id, status: 'done', error: null, version } as const
      insert('entry_analysis', { ...analysis, updated_at, deleted_at, sync_status })
    }
    for (const moment of moments) {
      insert('moments', moment)
      insert('moment_embeddings', createEmbedding(moment, random.uuid()))
      const momentRelations = relations.filter(({ moment_id }) => moment_id === moment.id)
      const momentImages = images.filter(({ links }) => links?.moment.moment_id === moment.id)
      momentContexts.push({
        moment,
        threads: momentRelations.map(({ thread_id }) => threadsById.get(thread_id) as ThreadRow),
        imageIds: momentImages.map(({ image }) => image.id),
      })
    }
    for (const relation of relations) insert('relations', relation)
    for (const quote of quotes) insert('quotes', quote)
    for (const { image, links } of images) {
      insert('entry_attachments', image)
      if (links) insert('moment_attachments', links.moment)
      if (links) insert('thread_attachments', links.thread)
    }
    if (entry.entry_date.endsWith('-06-21')) {
      pins.push({ ...noTarget, item_type: 'entry', entry_date: entry.entry_date })
      if (moments[0]) pins.push({ ...noTarget, item_type: 'moment', moment_id: moments[0].id })
    }
  }

  writeThreadProfiles(connection)
  writeChapters(momentContexts, size, insert)
  writeChats(entries, momentContexts, size, insert)

  for (const [position, pin] of pins.entries()) {
    insert('pinned_items', { ...synced, ...pin, id: random.uuid(), chat_id: null, position })
  }
  const settings: Omit<SettingsRow, keyof typeof synced> = {
    id: random.uuid(),
    first_day_of_week: 'monday',
    spellchecker_languages: '["en-GB"]',
    display_name: 'Alma',
    local_scope: 'settings',
  }
  insert('settings', { ...synced, ...settings })
}

function createEmbedding({ id: moment_id, name, summary, updated_at }: MomentRow, id: string): MomentEmbeddingRow {
  const vector = encodeFloat32Vector(vectorOf(formatMomentEmbeddingDocument(name, summary)))
  const synced = { updated_at, deleted_at: null, sync_status: 'synced' } as const
  return { id, moment_id, ...CURRENT_EMBEDDING, status: 'ready', vector, ...synced }
}

/** Makes each thread newer than its last moment. Otherwise its profile would count as outdated. */
function writeThreadProfiles(connection: Connection) {
  connection.exec(`
    update threads set updated_at = substr(latest, 1, 10) || 'T23:00:00.000Z'
    from (select thread_id, max(updated_at) as latest from relations group by thread_id) where thread_id = id`)
}

/** Creates a chapter for each month that has ended before the last day. */
function writeChapters(momentContexts: MomentContext[], { seed, lastDay }: JournalSize, insert: Insert) {
  const random = createChance(seed + 2)
  const months = new Set(momentContexts.map(({ moment }) => moment.date.slice(0, 7)))
  for (const month of months) {
    const moments = momentContexts.filter(({ moment }) => moment.date.startsWith(month))
    if (month < lastDay.slice(0, 7)) insert('syntheses', createChapter(month, moments, random))
  }
}

/** Creates chats on days that are spread over the whole time. The longest chat is on the last day. */
function writeChats(
  entries: Pick<EntryRow, 'id' | 'entry_date'>[],
  momentContexts: MomentContext[],
  { seed, chats, messages, longestChatExchanges }: JournalSize,
  insert: Insert,
) {
  const random = createChance(seed + 3)
  const moments = momentContexts.map(({ moment }) => moment)
  const lengths = distribute(messages / 2 - longestChatExchanges, chats - 1, random)
  const conversations = [
    ...lengths.map((exchanges, index) => ({ exchanges, sources: 3, position: (index + 1) / chats })),
    { exchanges: longestChatExchanges, sources: 12, position: 1 },
  ]
  for (const { position, ...length } of conversations) {
    const entry = entries[Math.ceil(position * entries.length) - 1] as (typeof entries)[number]
    const pastMoments = moments.slice(0, Math.ceil(position * moments.length))
    const { chat, messages } = createReflection(entry, pastMoments, length, random)
    insert('chats', chat)
    for (const message of messages) insert('chat_messages', message)
  }
}

type Insert = ReturnType<typeof createInsert>

/**
 * Returns a function that inserts rows. It prepares one statement per table, with the columns of the first row, so all
 * rows of a table must have the same columns.
 */
function createInsert(connection: Connection) {
  const statements = new Map<string, ReturnType<Connection['prepare']>>()
  return <Table extends keyof Tables>(table: Table, row: Tables[Table]) => {
    let statement = statements.get(table)
    if (!statement) {
      statement = connection.prepare(insertStatement(table, row))
      statements.set(table, statement)
    }
    statement.run(toStored(row))
  }
}

/**
 * Removes all triggers while `write` inserts rows, because this is much faster. Afterwards, it fills the full-text
 * indexes, which the triggers would have updated row by row. The change log stays empty.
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
