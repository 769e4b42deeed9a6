import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import { MessageScroller } from './message-scroller.ts'

/**
 * Creates the scroller of a conversation and tells it about new prompts. Set the returned `composerRef` on the element
 * that contains the composer and covers the end of the messages.
 */
export function useMessageScroller(initialMessageId: string | undefined, messages: ChatViewMessage[]) {
  const [scroller] = useState(() => new MessageScroller(initialMessageId))
  const hasSentPrompt = useRef(false)
  const isReplyPending = messages.at(-1)?.pending
  const answeredPromptId = isReplyPending ? messages.at(-2)?.id : undefined

  useEffect(() => {
    if (initialMessageId) scroller.scrollToMessage(initialMessageId)
  }, [scroller, initialMessageId])

  useLayoutEffect(() => {
    if (answeredPromptId) scroller.showAnsweredPrompt(answeredPromptId, hasSentPrompt.current)
  }, [scroller, answeredPromptId])

  /** Call this when the user sends a prompt, so that it is visible even if the user was reading an earlier message. */
  const scrollToNewPrompt = () => {
    hasSentPrompt.current = true
    scroller.scrollToEnd(true)
  }
  return { scroller, scrollToNewPrompt, composerRef: useComposerHeightObserver(scroller) }
}

/** Returns a ref for the composer's element, and tells the scroller whenever the height of that element changes. */
function useComposerHeightObserver(scroller: MessageScroller): RefObject<HTMLDivElement | null> {
  const composerRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = composerRef.current
    if (!element) return
    const observer = new ResizeObserver(() => scroller.setComposerHeight(element.offsetHeight))
    scroller.setComposerHeight(element.offsetHeight)
    observer.observe(element)
    return () => observer.disconnect()
  }, [scroller])
  return composerRef
}
