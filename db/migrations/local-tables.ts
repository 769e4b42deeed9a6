/** Small things that only this device keeps, in the journal because they speak of it. Created like the speed indexes. */
export const LOCAL_TABLES: readonly string[] = [
  'create table if not exists own_words (word text primary key not null) without rowid',
  'create table if not exists new_chat_draft (text text not null)',
  `create table if not exists unsent_messages (
    reflection_id text primary key not null references chats(id) on delete cascade, text text not null
  ) without rowid`,
  `create table if not exists unsent_questions (
    entry_date text not null, draft_id text not null, text text not null, primary key (entry_date, draft_id)
  )`,
]
