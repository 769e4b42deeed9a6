import { ListTree, Maximize2 } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import { ActionsMenu } from '../../frame/page/actions-menu.tsx'
import {
  OVERVIEW_PANEL_WIDTH_REM,
  type OverviewPanelState,
  useOverviewPanelState,
} from '../../frame/page/overview-panel.tsx'
import { PeekDialogHeader } from '../../frame/peek/peek-dialog-shell.tsx'
import { focusToggle, PanelToggle } from '../../frame/title-bar/panel-toggle.tsx'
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
import { ChatSourcesPanel, SOURCES_PANEL_ID } from './chat-sources-panel.tsx'
import { ConversationMessages } from './conversation-messages.tsx'
import { ConversationOutline } from './conversation-outline.tsx'
import { UnreadableChat } from './unreadable-chat.tsx'
import { usePromptWriting } from './use-prompt-writing.ts'
import { useSeenAnswer } from './use-seen-answer.ts'

export type ViewPresentation = 'page' | 'dialog' | 'panel'

export interface ChatConversationProps {
  /** Another reflection needs another `key`. */
  reflectionId: string
  /** Where to begin reading; otherwise at the end. */
  initialMessageId?: string | undefined
  contextEntryDate?: DayKey | undefined
  presentation?: ViewPresentation
  onOpenFullPage?: () => void
  /** False while the view is hidden. It goes on, but takes no focus, and nobody has seen what comes. */
  isActive?: boolean
  firstPrompt?: UnansweredPrompt | undefined
  onFirstPromptStarted?: () => void
}

const columns: Record<ViewPresentation, string> = {
  page: 'max-w-[56rem] px-16',
  dialog: 'max-w-[56rem] px-16',
  panel: 'max-w-[48rem] px-4',
}

/** One reflection, to read and to go on with: on its page, in a peek, or beside a day. */
export function ChatConversation(props: ChatConversationProps) {
  const { reflectionId, initialMessageId, contextEntryDate, presentation = 'page', isActive = true } = props
  const session = useChatSession(reflectionId)
  const writing = usePromptWriting(reflectionId, session)
  const { rewound, focusCount } = writing
  const isAnswering = session.status !== 'idle'
  const isBusy = isAnswering || writing.isHeld
  // A composer that is held could not take it. Beside a day the day has it, until something is to be written anew here.
  const takesFocus = isActive && !writing.isHeld && (presentation !== 'panel' || focusCount > 0)
  const messages = useMemo(() => {
    const hidden = new Set(rewound?.hiddenMessageIds)
    return session.messages.filter(({ id }) => !hidden.has(id))
  }, [session.messages, rewound])

  const isStartMissing =
    session.isReading && initialMessageId !== undefined && !messages.some(({ id }) => id === initialMessageId)
  const lastPromptId = session.messages.findLast(({ role }) => role === 'user')?.id
  const canGoBack = !isBusy && !rewound

  useSeenAnswer(reflectionId, messages, isActive)
  useHandedPrompt(props, session.answer)
  const { scroller, noteSending, dock } = useMessageScroller(initialMessageId, session.messages)
  const sources = useOverviewPanelState('reflect.overviewOpen')
  const closeSources = useSourcesToggle(presentation === 'page', sources)
  const isFloating = presentation === 'page' && sources.isOpen && sources.isDesktop

  return (
    <div className="flex h-full flex-col">
      {props.onOpenFullPage && <DialogHeader onOpenFullPage={props.onOpenFullPage} />}
      <div ref={sources.containerRef} className="@container relative min-h-0 flex-1">
        <div
          className="relative h-full transition-[padding] duration-180 ease-out motion-reduce:transition-none"
          style={{ paddingRight: isFloating ? `${OVERVIEW_PANEL_WIDTH_REM}rem` : 0 }}
        >
          {session.isUnreadable ? (
            <UnreadableChat onRetry={session.reload} />
          ) : session.isLoading || isStartMissing ? (
            <Spinner className="absolute inset-0 m-auto appear-late" />
          ) : (
            <ConversationMessages
              messages={messages}
              scroller={scroller}
              startAt={initialMessageId}
              isBusy={isBusy}
              rowClassName={columns[presentation]}
              failure={session.error}
              onRetry={canGoBack ? session.retry : undefined}
              onDismiss={session.clearError}
              rewindableId={canGoBack ? lastPromptId : undefined}
              onRewind={writing.takeBack}
              writingFailure={writing.error}
              onWritingDismiss={writing.dismissError}
              onWritingRetry={writing.retryLoading}
            />
          )}
          <div
            className="pointer-events-none absolute inset-x-0 bottom-0 bg-linear-to-t from-page from-70% to-transparent pt-8 transition-[right] duration-180 ease-out motion-reduce:transition-none"
            style={{ right: isFloating ? `${OVERVIEW_PANEL_WIDTH_REM}rem` : 0 }}
          >
            <div ref={dock} className={cn('relative mx-auto pb-5', columns[presentation])}>
              <div className="absolute inset-x-0 bottom-full mb-3 flex justify-center">
                <ScrollToLatestButton scroller={scroller} />
              </div>
              <div className="pointer-events-auto">
                <ChatComposer
                  settings={session.settings}
                  reflectionId={reflectionId}
                  contextEntryDate={contextEntryDate}
                  value={writing.value}
                  onValueChange={writing.change}
                  onSubmit={(text) => {
                    noteSending()
                    return writing.submit(text)
                  }}
                  isBusy={isBusy}
                  isReadOnly={writing.isHeld || session.isUnreadable}
                  onStop={isAnswering ? session.stop : undefined}
                  autoFocus={presentation === 'page'}
                  focusTrigger={takesFocus ? focusCount : undefined}
                  topAccessory={
                    rewound && (
                      <RewoundMessageBanner
                        content={rewound.originalContent}
                        onRestore={() => void writing.restore()}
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
        {presentation === 'page' && sources.isOpen && (
          <ChatSourcesPanel messages={messages} isDesktop={sources.isDesktop} onClose={closeSources} />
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
      <ActionsMenu label="More chat actions">
        <DropdownMenuItem onClick={onOpenFullPage}>
          <Maximize2 /> Open as full page
        </DropdownMenuItem>
      </ActionsMenu>
    </PeekDialogHeader>
  )
}

/** Starts the reply to a prompt that was stored together with its reflection, once. */
function useHandedPrompt({ firstPrompt, onFirstPromptStarted }: ChatConversationProps, answer: ChatSession['answer']) {
  const startedId = useRef<string>(undefined)
  useEffect(() => {
    if (!firstPrompt || firstPrompt.messageId === startedId.current) return
    startedId.current = firstPrompt.messageId
    onFirstPromptStarted?.()
    void answer(firstPrompt.messageId, firstPrompt.reasoningEffort)
  }, [firstPrompt, onFirstPromptStarted, answer])
}

/** Puts the button of the sources into the title bar. Answers how the panel is closed. */
function useSourcesToggle(isPage: boolean, { isOpen, onOpenChange }: OverviewPanelState): () => void {
  const button = useRef<HTMLButtonElement>(null)
  useTitleBarContent(
    useMemo(
      () =>
        isPage
          ? {
              trailingActions: (
                <PanelToggle
                  ref={button}
                  label="Chat sources"
                  shown="chat sources"
                  panelId={SOURCES_PANEL_ID}
                  isOpen={isOpen}
                  onClick={() => onOpenChange(!isOpen)}
                >
                  <ListTree />
                </PanelToggle>
              ),
            }
          : undefined,
      [isPage, isOpen, onOpenChange],
    ),
  )
  return useCallback(() => {
    onOpenChange(false)
    focusToggle(button)
  }, [onOpenChange])
}
