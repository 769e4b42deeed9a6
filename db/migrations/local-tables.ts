/**
 * Small things that this device alone knows, most of them typed on it, in the journal because they speak of it. Created like
 * the speed indexes; a journal that is pulled anew gets their rows back.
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
