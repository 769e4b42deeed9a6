/** The question that nobody has asked yet. It lies in the journal, where it is as safe as the answer would be. */
import type { NewChatDraftRow } from '#db/records/local-state.ts'
import { db } from '../db/connection.ts'

export const readNewChatDraft = () => db().prepare<[], string>('select text from new_chat_draft').pluck().get() ?? ''

export function saveNewChatDraft(text: string): void {
  db().transaction(() => {
    db().prepare('delete from new_chat_draft').run()
    if (text) db().prepare<NewChatDraftRow>('insert into new_chat_draft values (@text)').run({ text })
  })()
}
