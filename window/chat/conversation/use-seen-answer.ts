import { useEffect, useRef } from 'react'
import { useAcknowledgeAttention, useReflectionAttention } from '../../data/chats.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'

/** Takes the mark from an unseen answer once somebody can see it: in a view that is shown, in a window that is in front. */
export function useSeenAnswer(reflectionId: string, messages: ChatViewMessage[], isShown: boolean): void {
  const { data: attention } = useReflectionAttention(reflectionId)
  const { mutateAsync: acknowledge } = useAcknowledgeAttention()
  const underway = useRef<string>(undefined)

  const unseenId = attention?.assistantMessageId
  const isThere = messages.some(({ id, pending }) => id === unseenId && !pending)
  const seenId = isShown && isThere ? unseenId : undefined

  useEffect(() => {
    if (!seenId) return
    const attempt = () => {
      if (document.visibilityState !== 'visible' || !document.hasFocus() || underway.current === seenId) return
      underway.current = seenId
      acknowledge({ reflectionId, assistantMessageId: seenId })
        .catch(() => {}) // tried again with the next look
        .finally(() => {
          if (underway.current === seenId) underway.current = undefined
        })
    }
    attempt()
    window.addEventListener('focus', attempt)
    document.addEventListener('visibilitychange', attempt)
    return () => {
      window.removeEventListener('focus', attempt)
      document.removeEventListener('visibilitychange', attempt)
    }
  }, [seenId, reflectionId, acknowledge])
}
