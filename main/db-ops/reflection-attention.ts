/**
 * Remembers which reflections have a reply that the user hasn't seen yet. This is not synced: each device has its own
 * list.
 */

import type { ReflectionAttention } from '#shared/chats.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyWindowsSoon } from '../ipc/notices.ts'

export function getReflectionAttention(reflectionId: string): ReflectionAttention | null {
  const attention = getDatabase()
    .prepare<[string], ReflectionAttention>(`
      select reflection_id as reflectionId, assistant_message_id as assistantMessageId, created_at as createdAt
      from reflection_attention_state where reflection_id = ?`)
    .get(reflectionId)
  return attention ?? null
}

/** Marks a reply as not seen yet. This replaces the mark of an earlier reply in the same reflection. */
export function markReflectionAnswerUnseen(attention: ReflectionAttention): void {
  getDatabase()
    .prepare(`
      insert into reflection_attention_state (reflection_id, assistant_message_id, created_at)
      values (@reflectionId, @assistantMessageId, @createdAt)
      on conflict (reflection_id) do update set
        assistant_message_id = excluded.assistant_message_id, created_at = excluded.created_at`)
    .run(attention)
  notifyReflectionAttentionChanged()
}

/**
 * Removes the mark that shows a reply as new, because the user has seen the reply. Returns false if the reply wasn't
 * marked.
 */
export function acknowledgeReflectionAttention(seenReply: Omit<ReflectionAttention, 'createdAt'>): boolean {
  const { changes } = getDatabase()
    .prepare(`
      delete from reflection_attention_state
      where reflection_id = @reflectionId and assistant_message_id = @assistantMessageId`)
    .run(seenReply)
  if (changes > 0) notifyReflectionAttentionChanged()
  return changes > 0
}

const notifyReflectionAttentionChanged = () => notifyWindowsSoon('chat:attention-changed')
