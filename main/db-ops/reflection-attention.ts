/** Which reflections hold an answer that the user has not seen yet. Each device has marks of its own. */

import type { ReflectionAttention } from '#shared/chats.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyWindowsSoon } from '../ipc/notices.ts'

export function getReflectionAttention(reflectionId: string): ReflectionAttention | null {
  const mark = getDatabase()
    .prepare<[string], ReflectionAttention>(`
      select reflection_id as reflectionId, assistant_message_id as assistantMessageId, created_at as createdAt
      from reflection_attention_state where reflection_id = ?`)
    .get(reflectionId)
  return mark ?? null
}

/** Only the newest answer is marked. */
export function markReflectionAnswerUnseen(mark: ReflectionAttention): void {
  getDatabase()
    .prepare(`
      insert into reflection_attention_state (reflection_id, assistant_message_id, created_at)
      values (@reflectionId, @assistantMessageId, @createdAt)
      on conflict (reflection_id) do update set
        assistant_message_id = excluded.assistant_message_id, created_at = excluded.created_at`)
    .run(mark)
  notifyReflectionAttentionChanged()
}

/** Tells whether this very answer was marked. */
export function acknowledgeReflectionAttention(answer: Omit<ReflectionAttention, 'createdAt'>): boolean {
  const { changes } = getDatabase()
    .prepare(`
      delete from reflection_attention_state
      where reflection_id = @reflectionId and assistant_message_id = @assistantMessageId`)
    .run(answer)
  if (changes > 0) notifyReflectionAttentionChanged()
  return changes > 0
}

const notifyReflectionAttentionChanged = () => notifyWindowsSoon('chat:attention-changed')
