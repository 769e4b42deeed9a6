/**
 * Tables that exist only on this device, mostly for texts that the user has typed and not sent yet. Such texts may
 * quote the journal, so they are stored in its encrypted database. The tables are created without a migration whenever
 * they are missing. If the journal is replaced with the backend's copy, their rows are kept.
 */
const TABLES = {
  own_words: '(word text primary key not null) without rowid',
  new_chat_draft: '(text text not null)',
  unsent_messages: `(
    reflection_id text primary key not null references chats(id) on delete cascade, text text not null
  ) without rowid`,
  unsent_questions: `(
    entry_date text not null, draft_id text not null, text text not null, primary key (entry_date, draft_id)
  )`,
  refused_months: '(month_key text primary key not null) without rowid',
}

export const LOCAL_TABLE_NAMES = Object.keys(TABLES)

export const LOCAL_TABLES = Object.entries(TABLES).map(([name, rows]) => `create table if not exists ${name} ${rows}`)
