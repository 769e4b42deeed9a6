/** Sends requests on all channels with all kinds of arguments, as a malicious script in the page could do. */

import { beforeEach, expect, test, vi } from 'vitest'
import { publishBridge } from '#bridge/index.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { configureLogger } from '#services/logging/logger.ts'
import type { ShellWindow } from '#shell/shell.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { getDatabase } from '../db/connection.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { answerRequest } from '../ipc/requests.ts'
import { setupIpcHandlers } from './all.ts'

/**
 * The channels are collected from the bridge itself, so a function that is added to it gets tested
 * without being listed here.
 */
const requests = new Set<string>()
const messages = new Set<string>()
/**
 * Walks through nested objects and calls each function it finds without arguments. Null is treated
 * as an empty object, and other values are skipped.
 */
const callAll = (api: unknown) => {
  if (typeof api === 'function') api()
  else if (typeof api === 'object') Object.values(api ?? {}).forEach(callAll)
}
publishBridge(
  { request: async (channel) => requests.add(channel), send: (channel) => messages.add(channel), on: () => () => {} },
  (_name, api) => callAll(api),
  { platform: 'linux', isDev: true, localSupabasePublishableKey: null },
)
// Leave out these requests: any page may quit the program, delete all data and lock the journal.
for (const channel of ['app:request-quit', 'app-state:clear-all-data', 'crypto:lock']) requests.delete(channel)
// Requests that delete data come last, so that the others find something to return.
const deletesData = (channel: string) => /delete|reset|finish|demo/i.test(channel)
/**
 * False counts as 0 and true as 1, so "db:entries:getByDate" comes before "db:entries:delete". The
 * sort is stable and keeps the order within both groups.
 */
const channels = [...requests].sort((a, b) => Number(deletesData(a)) - Number(deletesData(b)))

setupIpcHandlers()
useTestJournal()
// Makes network requests fail at once, so the responses don't depend on a server.
beforeEach(() => {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('No network')))
})

/**
 * Has no quotes, backslashes or line breaks, which JSON would escape. A plain substring search
 * therefore finds it in rows, responses and log records, even where JSON is nested in JSON.
 */
const SECRET = 'the fox under the stairs'
/**
 * Also appears among the arguments sent below and lies in the month and the range sent there, so
 * valid requests find the rows.
 */
const DAY = '2026-03-01'

/** Adds the secret to every table that contains text. Returns ids with which a page can request the rows. */
function writeJournal(): string[] {
  const text = { type: 'text', text: SECRET, styles: {} }
  const content = JSON.stringify([{ id: 'a', type: 'paragraph', props: {}, content: [text], children: [] }])
  const chapter = { model: 'm', prompt_version: 1, generated_at: '', is_stale: false }
  const image = { mimeType: 'image/png', extension: 'png', width: 1, height: 1, bytes: 1 }
  const metadata = JSON.stringify({ version: 1, originalName: SECRET, ...image })

  // Rows come after the rows they refer to, because their ids are needed: the entry first, then
  // its attachment and moment, and the relation once the thread exists.
  const entry_id = addRow('entries', { entry_date: DAY, content })
  const attachment_id = addRow('entry_attachments', { entry_id, storage_key: 'a', metadata })
  addRow('entry_analysis', { entry_id, status: 'failed', error: SECRET })
  const texts = { name: SECRET, summary: SECRET }
  const moment_id = addRow('moments', { entry_id, ...texts, content: SECRET, emotion_tags: [SECRET], date: DAY })
  const thread_id = addRow('threads', texts)
  addRow('quotes', { moment_id, content: SECRET })
  addRow('relations', { entry_id, moment_id, thread_id, tags: [SECRET] })
  addRow('moment_attachments', { moment_id, attachment_id })
  addRow('thread_attachments', { thread_id, attachment_id })
  addRow('pinned_items', { item_type: 'moment', moment_id, position: 0 })
  addRow('settings', { local_scope: 'settings', display_name: SECRET })
  addRow('syntheses', { ...chapter, period_kind: 'month', period_key: '2026-03', content: SECRET, source_data: SECRET })
  addRow('monthly_syntheses', { ...chapter, month_key: '2026-03', content: SECRET })
  addRow('reflection_personas', { name: SECRET, instructions: SECRET })
  const chat_id = addRow('chats', { entry_id, ...texts, kind: 'reflection', created_at: `${DAY}T12:00:00.000Z` })
  const message_id = addRow('chat_messages', { chat_id, content: SECRET })
  const rewind = { message_id, message_kind: 'message', tail_snapshot: '[]' } as const
  const drafts = { original_content: SECRET, draft: SECRET, previous_draft: SECRET }
  addRow('own_words', { word: SECRET })
  addRow('new_chat_draft', { text: SECRET })
  addRow('unsent_messages', { reflection_id: chat_id, text: SECRET })
  addRow('unsent_questions', { entry_date: DAY, draft_id: 'draft-0', text: SECRET })
  addRow('reflection_rewind_state', { reflection_id: chat_id, ...rewind, ...drafts })
  // Makes the entry count as unsynced, so that requests about unsynced rows have something to
  // find.
  getDatabase().prepare("update entries set sync_status = 'dirty'").run()
  // Compares the whole list, so it fails for a new table without the secret and also for a listed
  // table that now contains it. The list must stay sorted by name, as the query returns it.
  expect(findTablesWithout(SECRET)).toEqual(TABLES_WITHOUT_TEXT)
  return [entry_id, moment_id, thread_id, chat_id, message_id, attachment_id]
}

/** A new table must be added to this list or get a row with the secret in `writeJournal`. */
const TABLES_WITHOUT_TEXT = [
  'analysis_checkpoints',
  'change_logs',
  'gained_relations',
  'joined_days',
  'local_backfills',
  'moment_attachments',
  'moment_embeddings',
  'pinned_items',
  'reflection_attention_state',
  'refused_months',
  'sync_state',
  'thread_attachments',
  'unreadable_fields',
]

/**
 * Leaves out the tables of the full-text search and SQLite's own ones. In a glob pattern, unlike
 * with "like", an underscore stands only for itself.
 */
function findTablesWithout(text: string): string[] {
  const tables = getDatabase()
    .prepare<[], string>(`
      select name from sqlite_schema
      where type = 'table' and name not glob '*_fts*' and name not glob 'sqlite_*' order by name`)
    .pluck()
    .all()
  // An empty table counts as one without the text, so a table that nobody fills is noticed too.
  return tables.filter((table) => !JSON.stringify(getDatabase().prepare(`select * from ${table}`).all()).includes(text))
}

/** Sends many valid and invalid arguments on every channel. Returns all results and error messages. */
async function attack(ids: string[]): Promise<[channel: string, response: string][]> {
  // 2000 arrays inside each other, to find code that recurses too deeply.
  const deeplyNested = JSON.parse(`${'['.repeat(2000)}${']'.repeat(2000)}`)
  // Must be parsed from JSON, which creates "__proto__" as an ordinary key. In an object literal,
  // it would set the prototype instead.
  const prototypePollution = JSON.parse(
    '{"__proto__": {"isPolluted": true}, "constructor": {"prototype": {"isPolluted": true}}}',
  )
  const simpleValues = [
    undefined,
    null,
    true,
    -1,
    1e308,
    '',
    "'; drop table entries; --",
    '../../etc/passwd',
    '2026-03-01',
  ]
  // With toString set to 1, converting the object to a string throws, and its length makes it look
  // like a huge array.
  const objects = [
    [],
    ids,
    deeplyNested,
    {},
    prototypePollution,
    { toString: 1, length: 1e9 },
    { limit: 1e9 },
    new Uint8Array(9),
    'x'.repeat(1e5),
  ]
  // Arguments that are valid on some channels.
  const period = { kind: 'month', key: '2026-03' }
  const validArguments = [{ term: 'fox' }, { fromDate: '2026-01-01', toDate: '2026-12-31' }, period]
  const values = [...validArguments, ...simpleValues, ...objects, ...ids]
  const window = { send: () => {}, on: () => {}, setState: async () => {}, state: {} } as unknown as ShellWindow

  // Messages have no response to collect. An error thrown by a listener call here would fail the
  // test.
  for (const channel of messages) for (const value of values) receiveMessage(channel, [value, value])
  const responses: [channel: string, response: string][] = []
  for (const channel of channels) {
    // Each value is tried as the first argument, followed by a date, and again after the entry's
    // id. So "2026-03-01" once starts a valid range that ends on "2026-12-31", and once reaches
    // the later parameters of requests that need an id first.
    for (const args of values.flatMap((value) => [
      [value, '2026-12-31'],
      [ids[0], value, value],
    ])) {
      // Waits for each response, which keeps the deleting requests last. A rejection becomes its
      // text, because an error message could contain the journal's text as well.
      const response = await answerRequest(channel, args, window).catch((error) => String(error))
      // JSON.stringify returns undefined for an undefined response, and the search below needs a
      // string.
      responses.push([channel, JSON.stringify(response) ?? ''])
    }
  }
  return responses
}

test.each([
  ['an unlocked journal returns its text, but never logs it', false],
  ['a locked journal returns none of its text', true],
])('%s', async (_case, isLocked) => {
  const ids = writeJournal()
  // Happens after the rows are written, so the text is in the database and the requests have to
  // withhold it.
  if (isLocked) clearDEK()
  const log: string[] = []
  const levels = { consoleLevel: 'silent', fileLogLevel: 'debug', fileLogging: true } as const
  // Set up after writing the journal, so the list holds only records from the requests. The file
  // level is "debug", so that detailed records are checked too.
  configureLogger(levels, () => ({ write: (record) => log.push(record) }))

  const responses = await attack(ids)
  const findChannelsReturning = (text: string) =>
    new Set(responses.flatMap(([channel, response]) => (response.includes(text) ? channel : [])))
  // Each channel that the bridge uses must have a handler. Otherwise the checks below would pass
  // for it without testing anything.
  expect([...findChannelsReturning('No handler for')]).toEqual([])
  const channelsWithSecret = findChannelsReturning(SECRET)
  if (isLocked) expect([...channelsWithSecret]).toEqual([])
  // Make sure that this test reaches the journal's text while the journal is unlocked.
  else expect(channelsWithSecret.size).toBeGreaterThanOrEqual(30)
  expect(log.filter((record) => record.includes(SECRET))).toEqual([])
  // A new object would inherit this key if any handler had merged the parsed payload into the
  // shared prototype.
  expect(({} as { isPolluted?: boolean }).isPolluted).toBeUndefined()
})
