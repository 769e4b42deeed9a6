import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import { MessageScroller } from './message-scroller.ts'

/** Steers the scroller of one conversation. `dock` is to mark what lies over the end of the messages. */
export function useMessageScroller(initialMessageId: string | undefined, messages: ChatViewMessage[]) {
  const [scroller] = useState(() => new MessageScroller(initialMessageId))
  const hasSent = useRef(false)
  const answeredId = messages.at(-1)?.pending ? messages.at(-2)?.id : undefined

  useEffect(() => {
    if (initialMessageId) scroller.scrollToMessage(initialMessageId)
  }, [scroller, initialMessageId])

  useLayoutEffect(() => {
    if (answeredId) scroller.showAnswering(answeredId, hasSent.current)
  }, [scroller, answeredId])

  /** Whoever sends something wants to see it, wherever they were reading. */
  const noteSending = () => {
    hasSent.current = true
    scroller.scrollToEnd(true)
  }
  return { scroller, noteSending, dock: useDock(scroller) }
}

function useDock(scroller: MessageScroller): RefObject<HTMLDivElement | null> {
  const dock = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = dock.current
    if (!element) return
    const observer = new ResizeObserver(() => scroller.setDockHeight(element.offsetHeight))
    scroller.setDockHeight(element.offsetHeight)
    observer.observe(element)
    return () => observer.disconnect()
  }, [scroller])
  return dock
}
