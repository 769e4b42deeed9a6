import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { runMigrations } from './migrate.ts'
import { type Connection, openEncryptedDatabase } from './open-encrypted-database.ts'

const KEY = 'ab'.repeat(32)
const LATEST = MIGRATIONS.length

let folder: string
let journal: Connection

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvale-migrations-'))
  journal = openEncryptedDatabase(join(folder, 'app.data'), KEY)
})

afterEach(() => {
  journal.close()
  rmSync(folder, { recursive: true })
})

const migrationsUpTo = (version: number) => MIGRATIONS.slice(0, version)
const userVersion = () => journal.pragma('user_version', { simple: true })
const queryNumber = (sql: string) => Number(journal.prepare(sql).pluck().get())

/** The columns that each table must have, in the order in which the database lists them. */
const EXPECTED_COLUMNS = {
  analysis_checkpoints: 'entry_id attempt_id entry_revision moment_ids ready_at discovery_done',
  change_logs: 'id table_name entity_id entry_id entry_date moment_id thread_id action created_at processed_at',
  chat_messages: 'id chat_id role content model updated_at deleted_at sync_status citations message_kind work_log',
  chats:
    'id name model updated_at deleted_at sync_status summary summary_up_to_message_id kind entry_id created_at anchor_context persona_id journal_memory_enabled',
  entries: 'id entry_date content is_finished word_count updated_at deleted_at sync_status',
  entry_analysis: 'id entry_id status error updated_at deleted_at sync_status version',
  entry_attachments:
    'id entry_id attachment_type storage_key metadata encryption_version updated_at deleted_at sync_status analysis_status analysis_revision',
  local_backfills: 'id completed_at',
  moment_attachments: 'id moment_id attachment_id updated_at deleted_at sync_status',
  moment_embeddings: 'id moment_id model dimensions status vector updated_at deleted_at sync_status',
  moments:
    'id entry_id name summary description type importance date updated_at deleted_at sync_status content significance significance_score enrichment_status enrichment_scope enrichment_revision discovery_status linking_status emotion_tags',
  monthly_syntheses:
    'id month_key content citations is_stale prompt_version model generated_at updated_at deleted_at sync_status',
  pinned_items: 'id item_type moment_id thread_id entry_date position updated_at deleted_at sync_status chat_id',
  quotes: 'id moment_id content updated_at deleted_at sync_status',
  reflection_attention_state: 'reflection_id assistant_message_id created_at',
  reflection_personas: 'id name instructions updated_at deleted_at sync_status',
  reflection_rewind_state: 'reflection_id message_id original_content message_kind draft previous_draft tail_snapshot',
  relations: 'id moment_id thread_id entry_id updated_at deleted_at sync_status significance_score tags',
  settings: 'id first_day_of_week spellchecker_languages display_name updated_at deleted_at sync_status local_scope',
  sync_state: 'table_name last_remote_updated_at last_remote_id gc_epoch',
  syntheses:
    'id period_kind period_key content source_data citations coverage_start coverage_end is_stale prompt_version model generated_at updated_at deleted_at sync_status',
  thread_attachments: 'id thread_id attachment_id updated_at deleted_at sync_status',
  threads: 'id name type summary summary_moment_count updated_at deleted_at sync_status',
}

test('a new database gets exactly the tables and columns of the latest version', () => {
  expect(runMigrations(journal, MIGRATIONS).map(({ version }) => version)).toEqual(
    MIGRATIONS.map((_, index) => index + 1),
  )
  expect(userVersion()).toBe(LATEST)

  const tables = journal
    .prepare(
      "select name from sqlite_schema where type = 'table' and name not like 'sqlite_%' and name not like '%_fts%'",
    )
    .pluck()
    .all() as string[]
  const columnsOf = (table: string) =>
    journal.prepare('select name from pragma_table_info(?)').pluck().all(table).join(' ')
  expect(Object.fromEntries(tables.map((table) => [table, columnsOf(table)]))).toEqual(EXPECTED_COLUMNS)
  expect(queryNumber("select count(*) from sqlite_schema where type = 'trigger'")).toBe(34)
  expect(queryNumber('pragma foreign_keys')).toBe(1)
  expect(journal.pragma('foreign_key_check')).toEqual([])
})

test('a journal from an early version keeps its data through all migrations', () => {
  runMigrations(journal, migrationsUpTo(6))
  journal.exec(`
    insert into entries (id, user_id, entry_date, content, updated_at) values
      ('day', 'me', '2020-02-29', '[]', '2020'), ('other', 'me', '2020-03-01', null, '2020');
    insert into entry_analysis (id, entry_id, user_id, status, updated_at, sync_status) values
      ('older but done', 'day', 'me', 'done', '2020-01', 'synced'), ('newer', 'day', 'me', 'failed', '2020-02', 'synced'),
      ('b', 'other', 'me', 'idle', '2020-01', 'synced'), ('a', 'other', 'me', 'idle', '2020-01', 'synced');
    insert into moments (id, user_id, entry_id, name, summary, date, updated_at)
      values ('moment', 'me', 'day', 'Café at noon', 'Rain', '2020-02-29', '2020');
    insert into settings (id, user_id, display_name, updated_at) values ('mine', 'me', 'Ada', '2020');
    delete from change_logs`)

  runMigrations(journal, MIGRATIONS)

  expect(
    journal.prepare('select id, sync_status from entry_analysis where deleted_at is null order by id').all(),
  ).toEqual([
    { id: 'a', sync_status: 'synced' },
    { id: 'older but done', sync_status: 'synced' },
  ])
  expect(
    journal.prepare("select entity_id from change_logs where table_name = 'entry_analysis' order by 1").pluck().all(),
  ).toEqual(['b', 'newer'])
  expect(
    queryNumber(
      "select count(*) from entry_analysis where sync_status = 'dirty' and deleted_at like '____-__-__T__:__:__.___Z'",
    ),
  ).toBe(2)
  expect(journal.prepare('select id, discovery_status, emotion_tags from moments').get()).toEqual({
    id: 'moment',
    discovery_status: 'done',
    emotion_tags: null,
  })
  expect(queryNumber("select count(*) from moments_fts where moments_fts match 'cafe'")).toBe(1)
  expect(journal.prepare('select display_name, local_scope from settings').get()).toEqual({
    display_name: 'Ada',
    local_scope: 'settings',
  })
})

test.each([
  ['an older program has recorded twelve migrations', 12],
  ['an older program has recorded no migration', 0],
])('%s: the other migrations are applied', (_case, rows) => {
  runMigrations(journal, migrationsUpTo(rows))
  journal.pragma('user_version = 0')
  journal.exec('create table __legacy_migrations (id integer primary key)')
  for (let row = 0; row < rows; row++) journal.exec('insert into __legacy_migrations default values')
  expect(runMigrations(journal, MIGRATIONS)).toHaveLength(LATEST - rows)
  expect(userVersion()).toBe(LATEST)
})

test('a database from a newer version of the program is refused and not changed', () => {
  journal.pragma(`user_version = ${LATEST + 1}`)
  expect(() => runMigrations(journal, MIGRATIONS)).toThrow(
    `Local database schema version ${LATEST + 1} is newer than this app supports (${LATEST}).`,
  )
  journal.exec(`pragma user_version = 0; create table __legacy_migrations (id integer primary key);
    insert into __legacy_migrations select value from json_each('[${Array.from({ length: LATEST + 1 }, (_, row) => row)}]')`)
  expect(() => runMigrations(journal, MIGRATIONS)).toThrow(
    `Legacy migration journal contains ${LATEST + 1} entries, but this app supports only ${LATEST}.`,
  )
  expect([userVersion(), queryNumber("select count(*) from sqlite_schema where name = 'entries'")]).toEqual([0, 0])
})

test('a failed migration changes nothing, and the next start tries it again', () => {
  runMigrations(journal, migrationsUpTo(18))
  journal.exec('drop trigger trg_settings_change_logs_au')
  expect(() => runMigrations(journal, MIGRATIONS)).toThrow(
    'Migration 0018_stormy_arclight failed at statement #1: no such trigger: trg_settings_change_logs_au',
  )
  expect([userVersion(), queryNumber('pragma foreign_keys')]).toEqual([18, 1])

  journal.exec('create trigger trg_settings_change_logs_au after update on settings begin select 1; end')
  expect(runMigrations(journal, MIGRATIONS)).toHaveLength(LATEST - 18)
})

test.each([
  [
    15,
    'create table syntheses (id text); alter table moments add content text; alter table entries drop column user_id',
  ],
  [16, 'create virtual table moments_fts using fts5(name)'],
  [23, 'create table chats_fts (name text); create trigger trg_chats_fts_ai after insert on chats begin select 1; end'],
])('migration %i repairs a database that already contains a part of its changes', (version, appliedPart) => {
  runMigrations(journal, migrationsUpTo(version - 1))
  journal.exec(`insert into settings (id, updated_at ${version === 15 ? ', user_id' : ''})
    values ('mine', '2020' ${version === 15 ? ", 'me'" : ''})`)
  journal.exec(appliedPart)
  runMigrations(journal, MIGRATIONS)
  expect([userVersion(), queryNumber('select count(*) from settings')]).toEqual([LATEST, 1])
  expect(queryNumber("select count(*) from sqlite_schema where type = 'trigger'")).toBe(34)
})

test('if the program is killed during a migration, the database is unchanged and can be migrated later', async () => {
  runMigrations(journal, migrationsUpTo(10))
  journal.close()
  const child = fork(new URL('./migrate.test-program.ts', import.meta.url), [join(folder, 'app.data'), KEY], {
    execArgv: ['--import', 'tsx'],
  })
  await once(child, 'message')
  child.kill('SIGKILL')
  await once(child, 'exit')

  journal = openEncryptedDatabase(join(folder, 'app.data'), KEY)
  expect([userVersion(), queryNumber("select count(*) from sqlite_schema where name = 'half_done'")]).toEqual([12, 0])
  expect(runMigrations(journal, MIGRATIONS)).toHaveLength(LATEST - 12)
})
