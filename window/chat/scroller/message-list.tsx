import { ArrowDown } from 'lucide-react'
import {
  type ReactNode,
  startTransition,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { ScrollArea } from '../../ui/scroll-area.tsx'
import { MESSAGE_GAP, type MessageScroller } from './message-scroller.ts'

/** In characters. The shortest message takes as much room as some lines. */
const SCREENFUL = 4500
const SHORTEST = 250
const NEXT_ROWS = 24

interface MessageListProps<Message> {
  scroller: MessageScroller
  messages: Message[]
  /** Where the view begins; otherwise at the end. */
  startAt: string | undefined
  isBusy: boolean
  rowClassName?: string
  children: (message: Message) => ReactNode
  /** What follows the last message. */
  footer?: ReactNode
}

/** The messages of a reflection in their order, however many. */
export function MessageList<Message extends Sized & { role: 'user' | 'assistant' }>({
  scroller,
  messages,
  startAt,
  isBusy,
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

  const { from, to } = useDrawnRange(messages, startAt)
  const shown = messages.slice(from, to)
  /** The stored answer takes over the row of the running one. */
  const keyOf = ({ id, role }: Message, index: number) =>
    role === 'user' ? id : `after ${messages[from + index - 1]?.id}`

  return (
    <ScrollArea viewportRef={view} role="region" aria-label="Chat" className="h-full">
      <div className="relative" style={{ paddingBlock: MESSAGE_GAP }}>
        <div ref={list} aria-busy={isBusy}>
          {shown.map((message, index) => (
            <article
              key={keyOf(message, index)}
              aria-label={message.role === 'user' ? 'You' : 'Orvale'}
              data-message-id={message.id}
              data-prompt={message.role === 'user' || undefined}
              // All are drawn: what the browser may skip while it is out of view, assistive technology doesn't get either.
              // Contained, a growing answer costs no more for what stands above it.
              className={cn('pb-2 contain-content', rowClassName)}
            >
              {children(message)}
            </article>
          ))}
          {footer && <div className={cn('pb-6', rowClassName)}>{footer}</div>}
        </div>
        <div ref={room} />
      </div>
    </ScrollArea>
  )
}

interface Sized {
  id: string
  content: string
}

/** What is seen first is drawn first. The rest follows in the background, a few at a time, so that no picture waits for it. */
function useDrawnRange(messages: Sized[], startAt: string | undefined) {
  // Known by its id: others come before it and behind.
  const [first] = useState(() => {
    const start = messages.findIndex(({ id }) => id === startAt)
    if (start >= 0) return { id: startAt, count: countFilling(messages.slice(start)), hasEnd: false }
    const count = countFilling(messages.toReversed())
    return { id: messages.at(-count)?.id, count, hasEnd: true }
  })
  const [hasEnd, setHasEnd] = useState(first.hasEnd)
  const [reach, setReach] = useState(0)
  const start = Math.max(
    0,
    messages.findIndex(({ id }) => id === first.id),
  )
  const from = Math.max(0, start - reach)
  const to = hasEnd ? messages.length : start + first.count + reach
  const isEndReached = to >= messages.length

  useEffect(() => {
    if (isEndReached) setHasEnd(true) // what is said from now on shows at once
    if (from > 0 || !isEndReached) startTransition(() => setReach(reach + NEXT_ROWS))
  }, [from, isEndReached, reach])
  return { from, to }
}

/** How many of these messages fill a large screen. */
function countFilling(messages: Sized[]): number {
  let length = 0
  const last = messages.findIndex(({ content }) => {
    length += Math.max(SHORTEST, content.length)
    return length > SCREENFUL
  })
  return last < 0 ? messages.length : last + 1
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
        // What it stands in lets the pointer through.
        isAtEnd ? 'pointer-events-none translate-y-2 scale-95 opacity-0' : 'pointer-events-auto',
        className,
      )}
    >
      <ArrowDown />
      <span className="sr-only">Scroll to latest message</span>
    </Button>
  )
}
