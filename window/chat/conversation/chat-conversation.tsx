import { ListTree, Maximize2 } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import {
  OVERVIEW_PANEL_WIDTH_REM,
  type OverviewPanelState,
  useOverviewPanelState,
} from '../../frame/page/overview-panel.tsx'
import { PageActionsMenu } from '../../frame/page/page-actions-menu.tsx'
import { PeekDialogHeader } from '../../frame/peek/peek-dialog-shell.tsx'
import { focusPanelToggle, PanelToggle } from '../../frame/title-bar/panel-toggle.tsx'
import { useTitleBarContent } from '../../frame/title-bar/title-bar-slots.tsx'
import { cn } from '../../ui/cn.ts'
import { DropdownMenuItem } from '../../ui/dropdown-menu.tsx'
import { Spinner } from '../../ui/spinner.tsx'
import { ChatComposer } from '../composer/chat-composer.tsx'
import { RewoundMessageBanner } from '../rewind/rewound-message-banner.tsx'
import { ScrollToLatestButton } from '../scroller/message-list.tsx'
import { useMessageScroller } from '../scroller/use-message-scroller.ts'
import type { UnansweredPrompt } from '../session/start-reply.ts'
import { type ChatSession, useChatSession } from '../session/use-chat-session.ts'
import { ChatLoadError } from './chat-load-error.tsx'
import { ChatSourcesPanel, SOURCES_PANEL_ID } from './chat-sources-panel.tsx'
import { ConversationMessages } from './conversation-messages.tsx'
import { ConversationOutline } from './conversation-outline.tsx'
import { useConversationComposer } from './use-conversation-composer.ts'
import { useMarkReplyAsSeen } from './use-mark-reply-as-seen.ts'

export type ViewPresentation = 'page' | 'dialog' | 'panel'

export interface ChatConversationProps {
  /** Must not change. To show another reflection, give the component another `key`. */
  reflectionId: string
  /** The message to scroll to at first. Without it, the view starts at the end. */
  initialMessageId?: string | undefined
  /**
   * The day beside which the reflection is shown. When the user types "@", the composer suggests the entry of this day
   * first.
   */
  contextEntryDate?: DayKey | undefined
  presentation?: ViewPresentation
  onOpenFullPage?: () => void
  /** False while the view is hidden. It still updates, but doesn't take the focus or mark new replies as seen. */
  isActive?: boolean
  /** A stored prompt whose reply has to be started by this view. */
  firstPrompt?: UnansweredPrompt | undefined
  onFirstPromptStarted?: () => void
}

const columnClasses: Record<ViewPresentation, string> = {
  page: 'max-w-[56rem] px-16',
  dialog: 'max-w-[56rem] px-16',
  panel: 'max-w-[48rem] px-4',
}

/**
 * Shows a reflection with its composer: on its own page, in a dialog over another page, or in the panel beside a day.
 */
export function ChatConversation(props: ChatConversationProps) {
  const { reflectionId, initialMessageId, contextEntryDate, presentation = 'page', isActive = true } = props
  const session = useChatSession(reflectionId)
  const composer = useConversationComposer(reflectionId, session)
  const { rewindState, focusTrigger } = composer
  const isAnswering = session.status !== 'idle'
  const isBusy = isAnswering || composer.isReadOnly
  // A read-only composer can't take the focus. In the panel beside a day, the composer only takes the focus when the
  // user starts or cancels editing the last prompt. Otherwise, the focus stays in the text of the day.
  const canTakeFocus = isActive && !composer.isReadOnly && (presentation !== 'panel' || focusTrigger > 0)
  const messages = useMemo(() => {
    const hiddenIds = new Set(rewindState?.hiddenMessageIds)
    return session.messages.filter(({ id }) => !hiddenIds.has(id))
  }, [session.messages, rewindState])

  const isInitialMessageMissing =
    session.isLoadingHistory && initialMessageId !== undefined && !messages.some(({ id }) => id === initialMessageId)
  const lastPromptId = session.messages.findLast(({ role }) => role === 'user')?.id
  const canRewind = !isBusy && !rewindState

  useMarkReplyAsSeen(reflectionId, messages, isActive)
  useStartFirstReply(props, session.startEntryTurn)
  const { scroller, scrollToNewPrompt, composerRef } = useMessageScroller(initialMessageId, session.messages)
  const sourcesPanel = useOverviewPanelState('reflect.overviewOpen')
  const closeSourcesPanel = useSourcesToggleInTitleBar(presentation === 'page', sourcesPanel)
  const isPanelFloating = presentation === 'page' && sourcesPanel.isOpen && sourcesPanel.isDesktop

  return (
    <div className="flex h-full flex-col">
      {props.onOpenFullPage && <DialogHeader onOpenFullPage={props.onOpenFullPage} />}
      <div ref={sourcesPanel.containerRef} className="@container relative min-h-0 flex-1">
        <div
          className="relative h-full transition-[padding] duration-180 ease-out motion-reduce:transition-none"
          style={{ paddingRight: isPanelFloating ? `${OVERVIEW_PANEL_WIDTH_REM}rem` : 0 }}
        >
          {session.hasLoadError ? (
            <ChatLoadError onRetry={session.reload} />
          ) : session.isLoading || isInitialMessageMissing ? (
            <Spinner className="absolute inset-0 m-auto appear-late" />
          ) : (
            <ConversationMessages
              messages={messages}
              scroller={scroller}
              startAt={initialMessageId}
              isBusy={isBusy}
              rowClassName={columnClasses[presentation]}
              sessionError={session.error}
              onRetry={canRewind ? session.retryLastMessage : undefined}
              onDismiss={session.clearError}
              rewindableId={canRewind ? lastPromptId : undefined}
              onRewind={composer.rewindTo}
              composerError={composer.error}
              onComposerErrorDismiss={composer.dismissError}
              onComposerRetry={composer.retryLoading}
            />
          )}
          <div
            className="pointer-events-none absolute inset-x-0 bottom-0 bg-linear-to-t from-page from-70% to-transparent pt-8 transition-[right] duration-180 ease-out motion-reduce:transition-none"
            style={{ right: isPanelFloating ? `${OVERVIEW_PANEL_WIDTH_REM}rem` : 0 }}
          >
            <div ref={composerRef} className={cn('relative mx-auto pb-5', columnClasses[presentation])}>
              <div className="absolute inset-x-0 bottom-full mb-3 flex justify-center">
                <ScrollToLatestButton scroller={scroller} />
              </div>
              <div className="pointer-events-auto">
                <ChatComposer
                  settings={session.settings}
                  reflectionId={reflectionId}
                  contextEntryDate={contextEntryDate}
                  value={composer.value}
                  onValueChange={composer.change}
                  onSubmit={(text) => {
                    scrollToNewPrompt()
                    return composer.submit(text)
                  }}
                  isBusy={isBusy}
                  isReadOnly={composer.isReadOnly || session.hasLoadError}
                  onStop={isAnswering ? session.stop : undefined}
                  autoFocus={presentation === 'page'}
                  focusTrigger={canTakeFocus ? focusTrigger : undefined}
                  topAccessory={
                    rewindState && (
                      <RewoundMessageBanner
                        content={rewindState.originalContent}
                        onRestore={() => void composer.restore()}
                        isBusy={isBusy}
                      />
                    )
                  }
                />
              </div>
            </div>
          </div>
          {presentation !== 'panel' && <ConversationOutline messages={messages} scroller={scroller} />}
        </div>
        {presentation === 'page' && sourcesPanel.isOpen && (
          <ChatSourcesPanel messages={messages} isDesktop={sourcesPanel.isDesktop} onClose={closeSourcesPanel} />
        )}
        <p role="status" className="sr-only">
          {session.status === 'submitted' && 'Sending message'}
          {session.status === 'streaming' && 'Assistant is responding'}
        </p>
      </div>
    </div>
  )
}

function DialogHeader({ onOpenFullPage }: { onOpenFullPage: () => void }) {
  return (
    <PeekDialogHeader>
      <PageActionsMenu label="More chat actions">
        <DropdownMenuItem onClick={onOpenFullPage}>
          <Maximize2 /> Open as full page
        </DropdownMenuItem>
      </PageActionsMenu>
    </PeekDialogHeader>
  )
}

/**
 * Tries again to start the reply to the first prompt of a new reflection. `firstPrompt` is only set if the first
 * attempt has failed.
 */
function useStartFirstReply(
  { firstPrompt, onFirstPromptStarted }: ChatConversationProps,
  startEntryTurn: ChatSession['startEntryTurn'],
) {
  const startedId = useRef<string>(undefined)
  useEffect(() => {
    if (!firstPrompt || firstPrompt.messageId === startedId.current) return
    startedId.current = firstPrompt.messageId
    onFirstPromptStarted?.()
    void startEntryTurn(firstPrompt.messageId, firstPrompt.reasoningEffort)
  }, [firstPrompt, onFirstPromptStarted, startEntryTurn])
}

/** Adds a button to the title bar that opens and closes the sources panel. Returns a function that closes the panel. */
function useSourcesToggleInTitleBar(isPage: boolean, { isOpen, onOpenChange }: OverviewPanelState): () => void {
  const button = useRef<HTMLButtonElement>(null)
  const titleBarContent = useMemo(() => {
    if (!isPage) return undefined
    const toggle = (
      <PanelToggle
        ref={button}
        label="Chat sources"
        panelName="chat sources"
        panelId={SOURCES_PANEL_ID}
        isOpen={isOpen}
        onClick={() => onOpenChange(!isOpen)}
      >
        <ListTree />
      </PanelToggle>
    )
    return { trailingActions: toggle }
  }, [isPage, isOpen, onOpenChange])
  useTitleBarContent(titleBarContent)
  return useCallback(() => {
    onOpenChange(false)
    focusPanelToggle(button)
  }, [onOpenChange])
}
