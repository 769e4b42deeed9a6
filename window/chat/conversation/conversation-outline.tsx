import { memo, useDeferredValue, useMemo } from 'react'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import { TableOfContentsRail } from '../../frame/page/table-of-contents-rail.tsx'
import { useScrollerState } from '../scroller/message-list.tsx'
import type { MessageScroller } from '../scroller/message-scroller.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'

const OUTLINE_LABEL_MAX_CHARS = 72

/**
 * The outline beside the messages. It has a mark for each prompt, and a click on the mark scrolls to that prompt. The
 * outline is rendered a moment later than the messages, so that it doesn't delay them.
 */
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

/** Caches the plain text of each prompt, because a long reflection has hundreds of prompts, and they never change. */
const promptTexts = new WeakMap<ChatViewMessage, string>()

function getPromptText(prompt: ChatViewMessage): string {
  const text = promptTexts.get(prompt) ?? momentMarkdownToPlainText(prompt.content)
  promptTexts.set(prompt, text)
  return text
}

export function toOutlineItems(messages: ChatViewMessage[]) {
  return messages
    .filter(({ role }) => role === 'user')
    .map((prompt, index) => {
      const label = getPromptText(prompt)
      const isLong = label.length > OUTLINE_LABEL_MAX_CHARS
      const shortLabel = isLong ? `${label.slice(0, OUTLINE_LABEL_MAX_CHARS - 1)}…` : label
      return { id: prompt.id, label, ariaLabel: `Go to turn ${index + 1}: ${shortLabel}` }
    })
}
