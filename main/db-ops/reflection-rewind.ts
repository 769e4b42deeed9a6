/**
 * Lets the user rewrite the last question of a reflection, which is called a rewind. The messages stay as they are
 * until the new question is sent. The rewind itself is stored only on this device.
 */

import type { ChatMessageRow, ReflectionRewindRow } from '#db/records/reflections.ts'
import type { ChatMessageRecord, RewindState } from '#shared/chats.ts'
import { parseEntryReflectionTriggerContent, replaceFocusedWriting } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import {
  deleteMessagesAndSummary,
  findLatestPromptId,
  getMessagesFrom,
  insertMessage,
  requireLiveChat,
} from './chat-messages.ts'
import { insertStoredRow, nextWriteTime, notifyLocalWrite } from './records.ts'
import { saveUnsentMessage } from './unsent-messages.ts'

const MESSAGE_UNAVAILABLE = 'Rewound message is no longer available'
const EXCERPT_UNAVAILABLE = 'Entry excerpt is no longer available'

export function getRewind(chatId: string): RewindState | null {
  requireLiveChat(chatId)
  const row = findRewindRow(chatId)
  return row ? toRewindState(row) : null
}

function findRewindRow(chatId: string): ReflectionRewindRow | undefined {
  return getDatabase()
    .prepare<[string], ReflectionRewindRow>('select * from reflection_rewind_state where reflection_id = ?')
    .get(chatId)
}

function toRewindState(row: ReflectionRewindRow): RewindState {
  const excerpt = row.message_kind === 'trigger' ? parseEntryReflectionTriggerContent(row.original_content) : null
  const hiddenMessages = JSON.parse(row.tail_snapshot) as ChatMessageRecord[]
  return {
    messageId: row.message_id,
    originalContent: excerpt?.focusedMarkdown ?? row.original_content,
    messageKind: excerpt ? 'entry_excerpt' : 'message',
    draft: row.draft,
    previousDraft: row.previous_draft,
    entryDate: excerpt?.entryDate ?? null,
    hiddenMessageIds: hiddenMessages.map(({ id }) => id),
  }
}

/**
 * Begins a rewind, in which the user rewrites the last question. `composerText` is what the user was typing before; it
 * is restored if the rewind is cancelled. If a rewind of this message has already begun, returns its state.
 */
export function stageRewind(chatId: string, messageId: string, composerText: string): RewindState {
  return getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const existingRow = findRewindRow(chatId)
    if (existingRow && existingRow.message_id !== messageId) throw new Error('Restore or send the pending rewind first')
    if (existingRow) return toRewindState(existingRow)

    const row = createRewindRow(chatId, getLatestPromptWithReplies(chatId, messageId), composerText)
    insertStoredRow('reflection_rewind_state', row)
    return toRewindState(row)
  })()
}

function createRewindRow(chatId: string, messages: PromptWithReplies, composerText: string): ReflectionRewindRow {
  const [{ id, content, message_kind }] = messages
  const isEntryExcerpt = message_kind === 'trigger'
  return {
    reflection_id: chatId,
    message_id: id,
    original_content: content,
    message_kind,
    draft: isEntryExcerpt ? requireExcerpt(content).focusedMarkdown : content,
    previous_draft: composerText,
    tail_snapshot: JSON.stringify(messages),
  }
}

type PromptWithReplies = [prompt: ChatMessageRecord, ...replies: ChatMessageRecord[]]

function getLatestPromptWithReplies(chatId: string, messageId: string): PromptWithReplies {
  const isLatestPrompt = findLatestPromptId(chatId) === messageId
  const [prompt, ...replies] = isLatestPrompt ? getMessagesFrom(chatId, messageId) : []
  if (!prompt) throw new Error('Only the latest prompt can be rewound')
  return [prompt, ...replies]
}

function requireExcerpt(content: string) {
  const excerpt = parseEntryReflectionTriggerContent(content)
  if (!excerpt) throw new Error(EXCERPT_UNAVAILABLE)
  return excerpt
}

export function updateRewindDraft(chatId: string, messageId: string, draft: string): void {
  requireLiveChat(chatId)
  const { changes } = getDatabase()
    .prepare('update reflection_rewind_state set draft = ? where reflection_id = ? and message_id = ?')
    .run(draft, chatId, messageId)
  if (changes === 0) throw new Error(MESSAGE_UNAVAILABLE)
}

/**
 * Cancels the rewriting of the last question, which stays as it was. Returns the text that the user was typing before
 * the rewriting began.
 */
export function restoreRewind(chatId: string): { draft: string } {
  return getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const row = findRewindRow(chatId)
    if (!row) throw new Error(MESSAGE_UNAVAILABLE)
    endRewind(row)
    return { draft: row.previous_draft }
  })()
}

/**
 * Deletes the state of a rewind. Stores the text that the user was typing before as unsent text again, so that it isn't
 * lost if the program ends before the page does this.
 */
function endRewind({ reflection_id, previous_draft }: ReflectionRewindRow): void {
  getDatabase().prepare('delete from reflection_rewind_state where reflection_id = ?').run(reflection_id)
  saveUnsentMessage({ reflection_id, text: previous_draft })
}

/** Replaces the last question and its replies by the new question. */
export function commitRewind(chatId: string, messageId: string, draft: string, model: string): ChatMessageRow {
  const text = draft.trim()
  if (!text) throw new Error('A prompt is required')
  const now = nextWriteTime()
  const prompt = getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const { rewind, replacedMessages } = requireUnchangedRewind(chatId, messageId)
    const { message_kind: messageKind, original_content } = rewind
    const content = messageKind === 'trigger' ? replaceExcerptText(original_content, text) : text
    deleteMessagesAndSummary(chatId, replacedMessages, now)
    deleteAttentionMarks(chatId, replacedMessages)
    const newPrompt = insertMessage({ chatId, role: 'user', content, messageKind, model }, now)
    endRewind(rewind)
    return newPrompt
  })()
  notifyLocalWrite('reflection rewind')
  return prompt
}

/** Throws if the question or its replies have changed since the user began to rewrite the question. */
function requireUnchangedRewind(
  chatId: string,
  messageId: string,
): { rewind: ReflectionRewindRow; replacedMessages: ChatMessageRecord[] } {
  const rewind = findRewindRow(chatId)
  if (rewind?.message_id !== messageId) throw new Error(MESSAGE_UNAVAILABLE)
  const currentMessages = getLatestPromptWithReplies(chatId, messageId)
  const stagedMessages = JSON.parse(rewind.tail_snapshot) as ChatMessageRecord[]
  if (!areMessagesEqual(currentMessages, stagedMessages)) {
    throw new Error('This conversation changed. Restore it before rewinding again.')
  }
  return { rewind, replacedMessages: currentMessages }
}

function areMessagesEqual(messages: ChatMessageRecord[], otherMessages: ChatMessageRecord[]): boolean {
  return serializeMessages(messages) === serializeMessages(otherMessages)
}

/**
 * Returns the messages as text, to compare them. Leaves out `updated_at`, because sync changes it without changing the
 * message.
 */
function serializeMessages(messages: ChatMessageRecord[]): string {
  return JSON.stringify(messages.map(({ updated_at: _, ...message }) => message))
}

/** Removes the marks that show the user which of these replies are new. */
function deleteAttentionMarks(chatId: string, messages: ChatMessageRecord[]): void {
  const messageIds = messages.map(({ id }) => id)
  getDatabase()
    .prepare(`
      delete from reflection_attention_state
      where reflection_id = ? and assistant_message_id in (select value from json_each(?))`)
    .run(chatId, JSON.stringify(messageIds))
}

function replaceExcerptText(content: string, focusedMarkdown: string): string {
  requireExcerpt(content)
  const newContent = replaceFocusedWriting(content, focusedMarkdown)
  const canBeReadAgain = parseEntryReflectionTriggerContent(newContent) !== null
  if (!canBeReadAgain) throw new Error('Entry excerpt could not be saved')
  return newContent
}
