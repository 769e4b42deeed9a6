import { ArrowDown } from 'lucide-react'
import { type ReactNode, useDeferredValue, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { ScrollArea } from '../../ui/scroll-area.tsx'
import { MESSAGE_GAP, type MessageScroller } from './message-scroller.ts'

/** As many as fill a large screen. */
const FIRST_ROWS = 12

interface MessageListProps<Message> {
  scroller: MessageScroller
  messages: Message[]
  /** Where the view begins; otherwise at the end. */
  startAt: string | undefined
  isBusy: boolean
  className?: string
  rowClassName?: string
  children: (message: Message) => ReactNode
  /** What follows the last message. */
  footer?: ReactNode
}

/** The messages of a reflection in their order, however many. */
export function MessageList<Message extends { id: string; role: 'user' | 'assistant' }>({
  scroller,
  messages,
  startAt,
  isBusy,
  className,
  rowClassName,
  children,
  footer,
}: MessageListProps<Message>) {
  const view = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const room = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (view.current && list.current && room.current) {
      return scroller.attach({ view: view.current, list: list.current, room: room.current })
    }
  }, [scroller])

  // What is seen first is drawn first; React draws the rest in the background, in pieces.
  const isWhole = useDeferredValue(true, false)
  const first = useRef(messages)
  const firstAt = first.current.findIndex(({ id }) => id === startAt)
  const start = isWhole ? 0 : Math.max(0, firstAt < 0 ? first.current.length - FIRST_ROWS : firstAt)
  const shown = isWhole ? messages : messages.slice(start, start + FIRST_ROWS)
  /** The stored answer takes over the row of the running one. */
  const keyOf = ({ id, role }: Message, index: number) =>
    role === 'user' ? id : `after ${messages[start + index - 1]?.id}`

  return (
    <ScrollArea viewportRef={view} role="region" aria-label="Chat" className="h-full">
      <div className={className} style={{ paddingBlock: `${MESSAGE_GAP}px calc(var(--dock, 0px) + ${MESSAGE_GAP}px)` }}>
        <div ref={list} aria-busy={isBusy}>
          {shown.map((message, index) => (
            <div
              key={keyOf(message, index)}
              data-message-id={message.id}
              data-prompt={message.role === 'user' || undefined}
              // A fresh row is 10 rem high until its first picture. The last ones are always drawn, or the page would jump.
              className={cn(
                'pb-2 [contain-intrinsic-size:auto_10rem] [content-visibility:auto] nth-last-[-n+7]:[content-visibility:visible]',
                rowClassName,
              )}
            >
              {children(message)}
            </div>
          ))}
          {footer && <div className={cn('pb-6', rowClassName)}>{footer}</div>}
        </div>
        <div ref={room} />
      </div>
    </ScrollArea>
  )
}

export function useScrollerState(scroller: MessageScroller) {
  return useSyncExternalStore(scroller.subscribe, scroller.getState)
}

export function ScrollToLatestButton({ scroller, className }: { scroller: MessageScroller; className?: string }) {
  const { isAtEnd } = useScrollerState(scroller)
  return (
    <Button
      variant="outline"
      size="icon"
      aria-hidden={isAtEnd}
      tabIndex={isAtEnd ? -1 : undefined}
      onClick={() => scroller.scrollToEnd(true)}
      className={cn(
        'rounded-full border-0 bg-raised shadow-float transition-[opacity,transform] duration-(--time-move)',
        isAtEnd && 'pointer-events-none translate-y-2 scale-95 opacity-0',
        className,
      )}
    >
      <ArrowDown />
      <span className="sr-only">Scroll to latest message</span>
    </Button>
  )
}
