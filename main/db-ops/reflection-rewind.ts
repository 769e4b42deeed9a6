/**
 * Taking back the last question of a reflection, to ask it in other words. Until that is sent or given up, the conversation
 * stays as it is; only this device remembers what is being rewritten.
 */

import type { ChatMessageRow, ReflectionRewindRow } from '#db/records/reflections.ts'
import type { ChatMessageRecord, RewindState } from '#shared/chats.ts'
import { parseEntryReflectionTriggerContent, replaceFocusedWriting } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import { deleteMessages, findLatestPromptId, getMessagesFrom, insertMessage, requireLiveChat } from './chat-messages.ts'
import { nextWriteTime, notifyLocalWrite } from './records.ts'

const MESSAGE_GONE = 'Rewound message is no longer available'
const EXCERPT_GONE = 'Entry excerpt is no longer available'

export function getRewind(chatId: string): RewindState | null {
  requireLiveChat(chatId)
  const row = findRow(chatId)
  return row ? toState(row) : null
}

function findRow(chatId: string): ReflectionRewindRow | undefined {
  return getDatabase()
    .prepare<[string], ReflectionRewindRow>('select * from reflection_rewind_state where reflection_id = ?')
    .get(chatId)
}

function toState(row: ReflectionRewindRow): RewindState {
  const excerpt = row.message_kind === 'trigger' ? parseEntryReflectionTriggerContent(row.original_content) : null
  const tail = JSON.parse(row.tail_snapshot) as ChatMessageRecord[]
  return {
    messageId: row.message_id,
    originalContent: excerpt?.focusedMarkdown ?? row.original_content,
    messageKind: excerpt ? 'entry_excerpt' : 'message',
    draft: row.draft,
    previousDraft: row.previous_draft,
    entryDate: excerpt?.entryDate ?? null,
    hiddenMessageIds: tail.map(({ id }) => id),
  }
}

/** `composerText` is given back when the rewind is given up. Asked again for the same message, it answers what there is. */
export function stageRewind(chatId: string, messageId: string, composerText: string): RewindState {
  return getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const staged = findRow(chatId)
    if (staged && staged.message_id !== messageId) throw new Error('Restore or send the pending rewind first')
    if (staged) return toState(staged)

    const tail = getTail(chatId, messageId)
    const [{ content, message_kind }] = tail
    const row: ReflectionRewindRow = {
      reflection_id: chatId,
      message_id: messageId,
      original_content: content,
      message_kind,
      draft: message_kind === 'trigger' ? requireExcerpt(content).focusedMarkdown : content,
      previous_draft: composerText,
      tail_snapshot: JSON.stringify(tail),
    }
    const columns = Object.keys(row)
    const values = columns.map((column) => `@${column}`)
    getDatabase().prepare(`insert into reflection_rewind_state (${columns}) values (${values})`).run(row)
    return toState(row)
  })()
}

/** The last question with the answers to it. */
function getTail(chatId: string, messageId: string): [ChatMessageRecord, ...ChatMessageRecord[]] {
  const [prompt, ...answers] = findLatestPromptId(chatId) === messageId ? getMessagesFrom(chatId, messageId) : []
  if (!prompt) throw new Error('Only the latest prompt can be rewound')
  return [prompt, ...answers]
}

function requireExcerpt(content: string) {
  const excerpt = parseEntryReflectionTriggerContent(content)
  if (!excerpt) throw new Error(EXCERPT_GONE)
  return excerpt
}

export function updateRewindDraft(chatId: string, messageId: string, draft: string): void {
  requireLiveChat(chatId)
  const { changes } = getDatabase()
    .prepare('update reflection_rewind_state set draft = ? where reflection_id = ? and message_id = ?')
    .run(draft, chatId, messageId)
  if (changes === 0) throw new Error(MESSAGE_GONE)
}

/** Gives the rewind up. */
export function restoreRewind(chatId: string): { draft: string } {
  return getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const row = findRow(chatId)
    if (!row) throw new Error(MESSAGE_GONE)
    deleteRow(chatId)
    return { draft: row.previous_draft }
  })()
}

const deleteRow = (chatId: string) =>
  getDatabase().prepare('delete from reflection_rewind_state where reflection_id = ?').run(chatId)

/** Puts the new question in the place of the old one and its answers. */
export function commitRewind(chatId: string, messageId: string, draft: string, model: string): ChatMessageRow {
  const text = draft.trim()
  if (!text) throw new Error('A prompt is required')
  const now = nextWriteTime()
  const prompt = getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const row = findRow(chatId)
    if (row?.message_id !== messageId) throw new Error(MESSAGE_GONE)
    const tail = getTail(chatId, messageId)
    if (!isSameConversation(tail, JSON.parse(row.tail_snapshot))) {
      throw new Error('This conversation changed. Restore it before rewinding again.')
    }
    const content = row.message_kind === 'trigger' ? rewriteExcerpt(row.original_content, text) : text
    deleteMessages(chatId, tail, now)
    getDatabase()
      .prepare(`
        delete from reflection_attention_state
        where reflection_id = ? and assistant_message_id in (select value from json_each(?))`)
      .run(chatId, JSON.stringify(tail.map(({ id }) => id)))
    const message = insertMessage({ chatId, role: 'user', content, messageKind: row.message_kind, model }, now)
    deleteRow(chatId)
    return message
  })()
  notifyLocalWrite('reflection rewind')
  return prompt
}

/** A push gives a message the backend's time, which changes nothing that was said. */
function isSameConversation(one: ChatMessageRecord[], other: ChatMessageRecord[]): boolean {
  const said = (messages: ChatMessageRecord[]) => JSON.stringify(messages.map(({ updated_at: _, ...rest }) => rest))
  return said(one) === said(other)
}

function rewriteExcerpt(content: string, focusedMarkdown: string): string {
  requireExcerpt(content)
  const rewritten = replaceFocusedWriting(content, focusedMarkdown)
  if (!parseEntryReflectionTriggerContent(rewritten)) throw new Error('Entry excerpt could not be saved')
  return rewritten
}
