import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import type { PinnedItemRow, SettingsRow } from '#db/records/journal.ts'
import { toStored } from '#db/records/stored.ts'
import type { Tables } from '#db/records/tables.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { type Connection, openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { insertStatement } from '../made-up-journal.ts'
import { createChance } from './chance.ts'
import { illustrate } from './pictures.ts'
import { createStory, type StorySize } from './story.ts'

/** The journal that every list, search and deletion is judged on. */
const TEN_YEARS: StorySize = {
  seed: 1,
  lastDay: '2026-12-30',
  days: 3650,
  moments: 30_000,
  threads: 2000,
  images: 5000,
}

/** Writes a whole made-up journal into a new encrypted file. */
export function writeJournal(path: string, databaseKeyHex: string, size: StorySize = TEN_YEARS): void {
  const connection = openEncryptedDatabase(path, databaseKeyHex)
  runMigrations(connection, MIGRATIONS)
  connection.pragma('synchronous = off')
  connection.transaction(() => withoutTriggers(connection, () => writeRows(connection, size)))()
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
}

function writeRows(connection: Connection, size: StorySize) {
  const insert = createInserter(connection)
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

  let dayNumber = 0
  for (const day of days) {
    const { entry, moments, relations, quotes } = day
    const illustrations = Array.from({ length: imagesOn[dayNumber++] ?? 0 }, () => illustrate(day, chance))
    insert('entries', entry)
    if (entry.is_finished) {
      const { updated_at, deleted_at, sync_status, id: entry_id } = entry
      const analysis = { id: chance.uuid(), entry_id, status: 'done', error: null, version: 1 } as const
      insert('entry_analysis', { ...analysis, updated_at, deleted_at, sync_status })
    }
    for (const moment of moments) insert('moments', moment)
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
  connection.exec("insert into moments_fts (moments_fts) values ('rebuild')")
  for (const { sql } of triggers) connection.exec(sql)
}
