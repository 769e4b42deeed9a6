/** What was typed to the AI and not sent yet. It lies in the journal, where it is as safe as the answer would be. */
import type { NewChatDraftRow, UnsentMessageRow } from '#db/records/local-state.ts'
import { db } from '../db/connection.ts'

/** The question that is to begin a reflection. */
export const readNewChatDraft = () => db().prepare<[], string>('select text from new_chat_draft').pluck().get() ?? ''

export function saveNewChatDraft(text: string): void {
  db().transaction(() => {
    db().prepare('delete from new_chat_draft').run()
    if (text) db().prepare<NewChatDraftRow>('insert into new_chat_draft values (@text)').run({ text })
  })()
}

export function readUnsentMessage(reflectionId: string): string {
  const text = db()
    .prepare<[string], string>('select text from unsent_messages where reflection_id = ?')
    .pluck()
    .get(reflectionId)
  return text ?? ''
}

export function saveUnsentMessage(message: UnsentMessageRow): void {
  const statement = message.text
    ? 'insert or replace into unsent_messages (reflection_id, text) values (@reflection_id, @text)'
    : 'delete from unsent_messages where reflection_id = @reflection_id'
  db().prepare<UnsentMessageRow>(statement).run(message)
}
