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

/** The number of characters that fill a large screen. */
const SCREEN_CHARACTERS = 4500
/** Shorter messages count as if they had this many characters, because their margins also need space. */
const MIN_MESSAGE_CHARACTERS = 250
/**
 * The list first renders one screen of messages. Each further step adds this many messages before them, and as many
 * after them.
 */
const MESSAGES_PER_STEP = 24

interface MessageListProps<Message> {
  scroller: MessageScroller
  messages: Message[]
  /** The id of the message to scroll to at first. Without it, the list starts at the end. */
  startAt: string | undefined
  isBusy: boolean
  rowClassName?: string
  children: (message: Message) => ReactNode
  footer?: ReactNode
}

/** The scrollable list of messages. It opens fast, even with hundreds of messages. */
export function MessageList<Message extends ListedMessage & { role: 'user' | 'assistant' }>({
  scroller,
  messages,
  startAt,
  isBusy,
  rowClassName,
  children,
  footer,
}: MessageListProps<Message>) {
  const viewport = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const spacer = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (viewport.current && list.current && spacer.current) {
      return scroller.attach({ viewport: viewport.current, list: list.current, spacer: spacer.current })
    }
  }, [scroller])

  const { from, to } = useRenderedRange(messages, startAt)
  const renderedMessages = messages.slice(from, to)
  // A reply gets another id when it is stored. Its key is made from the prompt's id, so that React keeps the same row.
  const getRowKey = ({ id, role }: Message, index: number) =>
    role === 'user' ? id : `after ${messages[from + index - 1]?.id}`

  return (
    <ScrollArea viewportRef={viewport} role="region" aria-label="Chat" className="h-full">
      <div className="relative" style={{ paddingBlock: MESSAGE_GAP }}>
        <div ref={list} aria-busy={isBusy}>
          {renderedMessages.map((message, index) => (
            <article
              key={getRowKey(message, index)}
              aria-label={message.role === 'user' ? 'You' : 'Orvale'}
              data-message-id={message.id}
              data-prompt={message.role === 'user' || undefined}
              // With `contain-content`, the browser doesn't lay out all other messages again while a reply grows. Don't
              // use `content-visibility: auto` as well, because it hides messages outside the viewport from screen
              // readers.
              className={cn('pb-2 contain-content', rowClassName)}
            >
              {children(message)}
            </article>
          ))}
          {footer && <div className={cn('pb-6', rowClassName)}>{footer}</div>}
        </div>
        <div ref={spacer} />
      </div>
    </ScrollArea>
  )
}

interface ListedMessage {
  id: string
  content: string
}

/**
 * Returns which messages to render. At first, these are the ones that fill the screen. The others are added in the
 * background, a few at a time, so that the page stays responsive.
 */
function useRenderedRange(messages: ListedMessage[], startAt: string | undefined) {
  const [initialRange] = useState(() => findInitialRange(messages, startAt))
  const [includesEnd, setIncludesEnd] = useState(initialRange.includesEnd)
  const [extraCount, setExtraCount] = useState(0)

  const { from, to } = extendRange(messages, initialRange, extraCount)
  const hasReachedEnd = includesEnd || to >= messages.length

  useEffect(() => {
    if (hasReachedEnd) setIncludesEnd(true) // new messages are rendered immediately from now on
    const isComplete = from === 0 && hasReachedEnd
    if (!isComplete) startTransition(() => setExtraCount(extraCount + MESSAGES_PER_STEP))
  }, [from, hasReachedEnd, extraCount])
  return { from, to: hasReachedEnd ? messages.length : to }
}

interface InitialRange {
  firstId: string | undefined
  count: number
  includesEnd: boolean
}

/** Returns the initial range with `extraCount` more messages before and after it. */
function extendRange(messages: ListedMessage[], { firstId, count }: InitialRange, extraCount: number) {
  // Find the first message by its id, because its index changes when earlier messages are loaded.
  const firstIndex = messages.findIndex(({ id }) => id === firstId)
  const initialFrom = Math.max(0, firstIndex)
  return { from: Math.max(0, initialFrom - extraCount), to: initialFrom + count + extraCount }
}

/** Returns the messages that fill the screen: the ones from `startAt` on, or the last ones if `startAt` isn't found. */
function findInitialRange(messages: ListedMessage[], startAt: string | undefined): InitialRange {
  const startIndex = messages.findIndex(({ id }) => id === startAt)
  if (startIndex >= 0) {
    const count = countMessagesPerScreen(messages.slice(startIndex))
    return { firstId: startAt, count, includesEnd: false }
  }
  const count = countMessagesPerScreen(messages.toReversed())
  return { firstId: messages.at(-count)?.id, count, includesEnd: true }
}

/** Returns how many of these messages fill a large screen, beginning with the first one. */
function countMessagesPerScreen(messages: ListedMessage[]): number {
  let messageCount = 0
  let characterCount = 0
  for (const { content } of messages) {
    messageCount += 1
    characterCount += Math.max(MIN_MESSAGE_CHARACTERS, content.length)
    if (characterCount > SCREEN_CHARACTERS) break
  }
  return messageCount
}

export function useScrollerState(scroller: MessageScroller) {
  return useSyncExternalStore(scroller.subscribe, scroller.getState)
}

/** The button that scrolls to the end of the messages. It is hidden while the end is visible. */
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
        // The element around this button has `pointer-events-none`, so the button has to allow clicks itself.
        isAtEnd ? 'pointer-events-none translate-y-2 scale-95 opacity-0' : 'pointer-events-auto',
        className,
      )}
    >
      <ArrowDown />
      <span className="sr-only">Scroll to latest message</span>
    </Button>
  )
}
