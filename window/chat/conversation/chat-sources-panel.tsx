/*
 * Lists the sources cited in a chat, grouped into sections, and opens a source when its item is
 * clicked. The sections are derived from the messages on render, so the panel keeps no state of
 * its own. Without any sources, a short hint takes their place.
 */
import { memo, useMemo } from 'react'
import type { ReflectionCitation } from '#shared/citations.ts'
import { OverviewItem, OverviewPanel, OverviewSection } from '../../frame/page/overview-panel.tsx'
import { useOpenCitationSource } from '../messages/message-markdown.tsx'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import { citationDisplayLabel, collectChatSources } from './chat-sources.ts'

/**
 * The title bar's toggle gets the same id as its `panelId`, so both must use this constant.
 */
export const SOURCES_PANEL_ID = 'reflection-overview-panel'

interface ChatSourcesPanelProps {
  messages: ChatViewMessage[]
  isDesktop: boolean
  /**
   * Pass a function that stays the same between renders, as `ChatConversation` does with
   * `useCallback`. A new one each time would defeat `memo`.
   */
  onClose: () => void
}

/**
 * The panel with the sources of a reflection. There may be thousands of sources, so `memo` avoids rendering the panel
 * when they haven't changed.
 */
export const ChatSourcesPanel = memo(function ChatSourcesPanel(props: ChatSourcesPanelProps) {
  const { messages, isDesktop, onClose } = props
  const openSource = useOpenCitationSource()
  // Rebuilt only when the array itself is replaced. Ids are unique within a section, which lets
  // them serve as keys below.
  const sections = useMemo(() => collectChatSources(messages), [messages])
  const open = (citation: ReflectionCitation) => {
    if (!isDesktop) onClose() // on a narrow window, the panel would cover the opened source
    openSource(citation)
  }
  return (
    <OverviewPanel
      id={SOURCES_PANEL_ID}
      title="Chat sources"
      description="Threads, moments, and entries used as sources in this chat."
      isDesktop={isDesktop}
      onClose={onClose}
    >
      {sections.length === 0 && <p className="text-ink-soft">Sources used in this chat will appear here.</p>}
      {sections.map(({ title, citations }) => (
        <OverviewSection key={title} title={title} count={citations.length}>
          {citations.map((citation) => (
            <OverviewItem
              key={citation.id}
              label={`Open ${citation.type}: ${citationDisplayLabel(citation)}`}
              onClick={() => open(citation)}
            >
              {citationDisplayLabel(citation)}
            </OverviewItem>
          ))}
        </OverviewSection>
      ))}
    </OverviewPanel>
  )
})
