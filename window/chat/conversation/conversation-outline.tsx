import { memo, useDeferredValue, useMemo } from 'react'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import { TableOfContentsRail } from '../../frame/page/table-of-contents-rail.tsx'
import { useScrollerState } from '../scroller/message-list.tsx'
import type { MessageScroller } from '../scroller/message-scroller.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'

const OUTLINE_LABEL_MAX_CHARS = 72

/** A mark for each prompt, to go from one to another. It may come a moment after the messages. */
export function ConversationOutline({
  messages,
  scroller,
}: {
  messages: ChatViewMessage[]
  scroller: MessageScroller
}) {
  return <Outline messages={useDeferredValue(messages, [])} scroller={scroller} />
}

const Outline = memo(function Outline({
  messages,
  scroller,
}: {
  messages: ChatViewMessage[]
  scroller: MessageScroller
}) {
  const { currentPromptId } = useScrollerState(scroller)
  const items = useMemo(() => toOutlineItems(messages), [messages])
  if (items.length < 2) return null
  return (
    <TableOfContentsRail
      items={items}
      activeItemId={currentPromptId}
      onSelect={(id) => scroller.scrollToMessage(id, true)}
      ariaLabel="Conversation outline"
      className="absolute top-1/2 left-3 z-10 -translate-y-1/2 max-[1119px]:hidden"
    />
  )
})

/** A prompt never changes, and there are hundreds of them in a long reflection. */
const labels = new WeakMap<ChatViewMessage, string>()

function labelOf(prompt: ChatViewMessage): string {
  const label = labels.get(prompt) ?? momentMarkdownToPlainText(prompt.content)
  labels.set(prompt, label)
  return label
}

export function toOutlineItems(messages: ChatViewMessage[]) {
  return messages
    .filter(({ role }) => role === 'user')
    .map((prompt, index) => {
      const { id } = prompt
      const label = labelOf(prompt)
      const isLong = label.length > OUTLINE_LABEL_MAX_CHARS
      const spoken = isLong ? `${label.slice(0, OUTLINE_LABEL_MAX_CHARS - 1)}…` : label
      return { id, label, ariaLabel: `Go to turn ${index + 1}: ${spoken}` }
    })
}
