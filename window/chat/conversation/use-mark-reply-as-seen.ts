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
    const markAsSeen = () => {
      if (!isWindowInFront() || pendingId.current === visibleReplyId) return
      pendingId.current = visibleReplyId
      acknowledge({ reflectionId, assistantMessageId: visibleReplyId })
        .catch(() => {}) // it is tried again when the window gets the focus
        .finally(() => {
          if (pendingId.current === visibleReplyId) pendingId.current = undefined
        })
    }
    markAsSeen()
    window.addEventListener('focus', markAsSeen)
    document.addEventListener('visibilitychange', markAsSeen)
    return () => {
      window.removeEventListener('focus', markAsSeen)
      document.removeEventListener('visibilitychange', markAsSeen)
    }
  }, [visibleReplyId, reflectionId, acknowledge])
}

const isWindowInFront = () => document.visibilityState === 'visible' && document.hasFocus()
