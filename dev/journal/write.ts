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
import { type ToldMoment, tellMonth } from './chapters.ts'
import { converse } from './conversations.ts'
import { illustrate } from './pictures.ts'
import { createStory, type StorySize, spread } from './story.ts'

interface JournalSize extends StorySize {
  chats: number
  messages: number
  /** One of the chats has this many exchanges, with long answers. */
  longChat: number
}

/** The journal that every list, search and deletion is judged on. */
const TEN_YEARS: JournalSize = {
  seed: 1,
  lastDay: '2026-12-30',
  days: 3650,
  moments: 30_000,
  threads: 2000,
  images: 5000,
  chats: 2000,
  messages: 36_000,
  longChat: 250,
}

/** Writes a whole made-up journal into a new encrypted file. */
export function writeJournal(path: string, databaseKeyHex: string, size: JournalSize = TEN_YEARS): void {
  const connection = openEncryptedDatabase(path, databaseKeyHex)
  runMigrations(connection, MIGRATIONS)
  connection.pragma('synchronous = off')
  connection.transaction(() => withoutTriggers(connection, () => writeRows(connection, size)))()
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
}

function writeRows(connection: Connection, size: JournalSize) {
  const insert = createInserter(connection)
  const version = CURRENT_ENTRY_ANALYSIS_VERSION
  const { threads, days } = createStory(size)
  for (const thread of threads) insert('threads', thread)

  const chance = createChance(size.seed + 1)
  const synced = { updated_at: `${size.lastDay}T08:00:00.000Z`, deleted_at: null, sync_status: 'synced' } as const
  const pins: Pick<PinnedItemRow, 'item_type' | 'moment_id' | 'thread_id' | 'entry_date'>[] = []
  const noTarget = { moment_id: null, thread_id: null, entry_date: null }
  for (const thread of threads.slice(0, 4)) pins.push({ ...noTarget, item_type: 'thread', thread_id: thread.id })

  const imagesOn: number[] = []
  for (let image = 0; image < size.images; image++) {
    const day = chance.between(0, size.days - 1)
    imagesOn[day] = (imagesOn[day] ?? 0) + 1
  }

  const threadOf = new Map(threads.map((thread) => [thread.id, thread]))
  const told: ToldMoment[] = []
  const entries: Pick<EntryRow, 'id' | 'entry_date'>[] = []
  for (const day of days) {
    const { entry, moments, relations, quotes } = day
    const illustrations = Array.from({ length: imagesOn[entries.length] ?? 0 }, () => illustrate(day, chance))
    entries.push({ id: entry.id, entry_date: entry.entry_date })
    insert('entries', entry)
    if (entry.is_finished) {
      const { updated_at, deleted_at, sync_status, id: entry_id } = entry
      const analysis = { id: chance.uuid(), entry_id, status: 'done', error: null, version } as const
      insert('entry_analysis', { ...analysis, updated_at, deleted_at, sync_status })
    }
    for (const moment of moments) {
      insert('moments', moment)
      insert('moment_embeddings', embed(moment, chance.uuid()))
      const about = relations.filter(({ moment_id }) => moment_id === moment.id)
      const images = illustrations.filter(({ links }) => links?.moment.moment_id === moment.id)
      told.push({
        moment,
        threads: about.map(({ thread_id }) => threadOf.get(thread_id) as ThreadRow),
        imageIds: images.map(({ image }) => image.id),
      })
    }
    for (const relation of relations) insert('relations', relation)
    for (const quote of quotes) insert('quotes', quote)
    for (const { image, links } of illustrations) {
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
  writeChapters(told, size, insert)
  writeChats(entries, told, size, insert)

  for (const [position, pin] of pins.entries()) {
    insert('pinned_items', { ...synced, ...pin, id: chance.uuid(), chat_id: null, position })
  }
  const settings: Omit<SettingsRow, keyof typeof synced> = {
    id: chance.uuid(),
    first_day_of_week: 'monday',
    spellchecker_languages: '["en-GB"]',
    display_name: 'Alma',
    local_scope: 'settings',
  }
  insert('settings', { ...synced, ...settings })
}

function embed({ id: moment_id, name, summary, updated_at }: MomentRow, id: string): MomentEmbeddingRow {
  const vector = encodeFloat32Vector(vectorOf(formatMomentEmbeddingDocument(name, summary)))
  const synced = { updated_at, deleted_at: null, sync_status: 'synced' } as const
  return { id, moment_id, ...CURRENT_EMBEDDING, status: 'ready', vector, ...synced }
}

/** A thread is written about after its last moment; with an older profile it would wait for a new one. */
function writeThreadProfiles(connection: Connection) {
  connection.exec(`
    update threads set updated_at = substr(latest, 1, 10) || 'T23:00:00.000Z'
    from (select thread_id, max(updated_at) as latest from relations group by thread_id) where thread_id = id`)
}

/** One for each month that is over on the last day. */
function writeChapters(told: ToldMoment[], { seed, lastDay }: JournalSize, insert: Insert) {
  const chance = createChance(seed + 2)
  const months = new Set(told.map(({ moment }) => moment.date.slice(0, 7)))
  for (const month of months) {
    const moments = told.filter(({ moment }) => moment.date.startsWith(month))
    if (month < lastDay.slice(0, 7)) insert('syntheses', tellMonth(month, moments, chance))
  }
}

/** Begun on days all over the journal; the long one on the last. */
function writeChats(
  entries: Pick<EntryRow, 'id' | 'entry_date'>[],
  told: ToldMoment[],
  { seed, chats, messages, longChat }: JournalSize,
  insert: Insert,
) {
  const chance = createChance(seed + 3)
  const moments = told.map(({ moment }) => moment)
  const lengths = spread(messages / 2 - longChat, chats - 1, chance)
  const conversations = [
    ...lengths.map((exchanges, index) => ({ exchanges, sources: 3, begun: (index + 1) / chats })),
    { exchanges: longChat, sources: 12, begun: 1 },
  ]
  for (const { begun, ...length } of conversations) {
    const entry = entries[Math.ceil(begun * entries.length) - 1] as (typeof entries)[number]
    const past = moments.slice(0, Math.ceil(begun * moments.length))
    const { chat, messages } = converse(entry, past, length, chance)
    insert('chats', chat)
    for (const message of messages) insert('chat_messages', message)
  }
}

type Insert = ReturnType<typeof createInserter>

/** One prepared statement a table, named by the columns of its first row. */
function createInserter(connection: Connection) {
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

/** Row by row, triggers and full-text search take most of the time; and the change feed of a build is nobody's news. */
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
