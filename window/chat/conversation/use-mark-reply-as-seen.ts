import { useEffect, useRef } from 'react'
import { useAcknowledgeAttention, useReflectionAttention } from '../../data/chats.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'

/** Marks a new reply as seen when its view is visible and the window has the focus. */
export function useMarkReplyAsSeen(reflectionId: string, messages: ChatViewMessage[], isVisible: boolean): void {
  const { data: attention } = useReflectionAttention(reflectionId)
  const { mutateAsync: acknowledge } = useAcknowledgeAttention()
  const pendingId = useRef<string>(undefined)

  const unseenReplyId = attention?.assistantMessageId
  const isLoaded = messages.some(({ id, pending }) => id === unseenReplyId && !pending)
  const visibleReplyId = isVisible && isLoaded ? unseenReplyId : undefined

  useEffect(() => {
    if (!visibleReplyId) return
    return onWindowInFront(() => {
      if (pendingId.current === visibleReplyId) return
      pendingId.current = visibleReplyId
      acknowledge({ reflectionId, assistantMessageId: visibleReplyId })
        .catch(() => {}) // it is tried again when the window gets the focus
        .finally(() => {
          if (pendingId.current === visibleReplyId) pendingId.current = undefined
        })
    })
  }, [visibleReplyId, reflectionId, acknowledge])
}

/**
 * Calls the listener immediately if the window is in front, and whenever it comes to the front. Returns a function that
 * removes the listener.
 */
function onWindowInFront(listener: () => void): () => void {
  const callIfInFront = () => {
    const isInFront = document.visibilityState === 'visible' && document.hasFocus()
    if (isInFront) listener()
  }
  callIfInFront()
  window.addEventListener('focus', callIfInFront)
  document.addEventListener('visibilitychange', callIfInFront)
  return () => {
    window.removeEventListener('focus', callIfInFront)
    document.removeEventListener('visibilitychange', callIfInFront)
  }
}
