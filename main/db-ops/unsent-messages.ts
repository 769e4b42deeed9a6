/**
 * Stores what the user has typed for the AI and not sent yet. These texts are in the journal's encrypted database, like
 * the messages that were sent.
 */

import type { NewChatDraftRow, UnsentMessageRow, UnsentQuestionRow } from '#db/records/local-state.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'

/** Returns the unsent first question of a new reflection. */
export const readNewChatDraft = () =>
  getDatabase().prepare<[], string>('select text from new_chat_draft').pluck().get() ?? ''

export function saveNewChatDraft(text: string): void {
  getDatabase().transaction(() => {
    getDatabase().prepare('delete from new_chat_draft').run()
    if (text) getDatabase().prepare<NewChatDraftRow>('insert into new_chat_draft values (@text)').run({ text })
  })()
}

export function readUnsentMessage(reflectionId: string): string {
  const text = getDatabase()
    .prepare<[string], string>('select text from unsent_messages where reflection_id = ?')
    .pluck()
    .get(reflectionId)
  return text ?? ''
}

export function saveUnsentMessage(message: UnsentMessageRow): void {
  const statement = message.text
    ? 'insert or replace into unsent_messages (reflection_id, text) values (@reflection_id, @text)'
    : 'delete from unsent_messages where reflection_id = @reflection_id'
  getDatabase().prepare<UnsentMessageRow>(statement).run(message)
}

/**
 * Returns the questions about a day that the user has begun to write but not sent, oldest first. Each of them would
 * start a new reflection.
 */
export const listUnsentQuestions = (day: DayKey) =>
  getDatabase()
    .prepare<[string], UnsentQuestionRow>('select * from unsent_questions where entry_date = ? order by rowid')
    .all(day)

export function saveUnsentQuestion(question: UnsentQuestionRow): void {
  const statement = question.text
    ? `insert into unsent_questions values (@entry_date, @draft_id, @text)
       on conflict (entry_date, draft_id) do update set text = excluded.text`
    : 'delete from unsent_questions where entry_date = @entry_date and draft_id = @draft_id'
  getDatabase().prepare<UnsentQuestionRow>(statement).run(question)
}

/** Deletes the unsent questions about a day. Call this inside the transaction that deletes the day. */
export function deleteUnsentQuestions(day: DayKey): void {
  getDatabase().prepare('delete from unsent_questions where entry_date = ?').run(day)
}
