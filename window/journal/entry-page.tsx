import { useNavigate } from '@tanstack/react-router'
import { format } from 'date-fns'
import { PanelRight } from 'lucide-react'
import { type ComponentProps, type ReactNode, useCallback, useMemo, useRef } from 'react'
import { type DayKey, parseDayKey } from '#shared/day-key.ts'
import { useEntrySchedulingStatus } from '../data/analysis.ts'
import { OVERVIEW_PANEL_WIDTH_REM, useOverviewPanelState } from '../frame/page/overview-panel.tsx'
import { PageActionsMenu } from '../frame/page/page-actions-menu.tsx'
import { PageContainer } from '../frame/page/page-container.tsx'
import { PeekDialogHeader } from '../frame/peek/peek-dialog-shell.tsx'
import { focusPanelToggle, PanelToggle } from '../frame/title-bar/panel-toggle.tsx'
import { useTitleBarContent } from '../frame/title-bar/title-bar-slots.tsx'
import { cn } from '../ui/cn.ts'
import { ScrollArea } from '../ui/scroll-area.tsx'
import { DayOverviewPanel } from './day-overview-panel.tsx'
import { type EntryAction, useEntryActionDialog } from './entry-action-dialog.tsx'
import { EntryActionItems } from './entry-action-items.tsx'
import { EntryBody } from './entry-body.tsx'
import { type Day, useDay } from './use-day.ts'
import { useDayChats } from './use-day-chats.tsx'
import { useSaveBeforeLeaving } from './use-save-before-leaving.ts'

interface EntryPageProps {
  /** This prop must not change. To show another day, render a component with another `key`. */
  dayKey: DayKey
  onClose?: () => void
  onOpenFullPage?: () => void
  presentation?: 'page' | 'dialog'
  /** Whether the panel with the day's chats is open at first. */
  initiallyOpenReflection?: boolean
}

/** Shows a day with its editor, either as a page or in a dialog over another page. */
export function EntryPage({
  dayKey,
  onClose,
  onOpenFullPage,
  presentation = 'page',
  initiallyOpenReflection = false,
}: EntryPageProps) {
  const navigate = useNavigate()
  const close = onClose ?? (() => void navigate({ to: '/timeline', replace: true }))
  const day = useDay(dayKey)
  // Calculate the date on each render. After a change of the time zone, the old `Date` could fall on another day.
  const date = parseDayKey(dayKey) ?? new Date()
  const { actions, dialog } = useEntryActions(day, close)
  const body = <EntryBody day={day} date={date} isPage={presentation === 'page'} onClose={close} />

  return (
    <>
      {presentation === 'page' ? (
        <FullPage day={day} date={date} actions={actions} initiallyOpenChats={initiallyOpenReflection}>
          {body}
        </FullPage>
      ) : (
        <>
          <PeekDialogHeader onOpenFullPage={onOpenFullPage}>
            <PageActionsMenu label="More entry actions">{actions.items}</PageActionsMenu>
          </PeekDialogHeader>
          <ScrollArea className="flex-1">
            <div className="mx-auto flex min-h-full max-w-write flex-col px-6 pt-3">{body}</div>
          </ScrollArea>
        </>
      )}
      {dialog}
    </>
  )
}

type EntryActions = ReturnType<typeof useEntryActions>['actions']

function useEntryActions(day: Day, close: () => void) {
  const { entry, hasWrittenContent, isUnreadable, editor } = day
  const scheduling = useEntrySchedulingStatus(day.day)
  const isAnalysing = scheduling.data?.kind === 'running'

  const run = async (action: EntryAction) => {
    if (action === 'mark-finished') return day.autosave.finish()
    if (action === 'edit-entry') return day.autosave.reopen()
    await day.autosave.delete()
    close()
  }
  const { openActionDialog, isPending, dialog } = useEntryActionDialog(entry?.id, run, () => editor.current?.focusEnd())

  const isFinished = entry?.is_finished === true
  const hasText = Boolean(entry?.content) || hasWrittenContent
  const canFinish = entry !== undefined && !isFinished && !isUnreadable && hasText
  const items = useActionItems(day, { isAnalysing, canFinish, isPending, openActionDialog })
  return { actions: { openActionDialog, isPending, canFinish, scheduling, items }, dialog }
}

type ActionItemsState = Pick<
  ComponentProps<typeof EntryActionItems>,
  'isAnalysing' | 'canFinish' | 'isPending' | 'openActionDialog'
>

/**
 * Returns the items of the day's menu. They are memoized, because the title bar renders again whenever it receives a
 * new element.
 */
function useActionItems({ day, entry, editor }: Day, state: ActionItemsState): ReactNode {
  const { isAnalysing, canFinish, isPending, openActionDialog } = state
  const hasEntry = Boolean(entry?.id)
  const hasContent = Boolean(entry?.content)
  const isFinished = entry?.is_finished === true
  return useMemo(
    () => (
      <EntryActionItems
        getMarkdown={() => editor.current?.getMarkdown() ?? null}
        {...{ day, hasEntry, hasContent, isFinished, isAnalysing, canFinish, isPending, openActionDialog }}
      />
    ),
    [editor, day, hasEntry, hasContent, isFinished, isAnalysing, canFinish, isPending, openActionDialog],
  )
}

interface FullPageProps {
  day: Day
  date: Date
  actions: EntryActions
  initiallyOpenChats: boolean
  children: ReactNode
}

function FullPage({ day, date, actions, initiallyOpenChats, children }: FullPageProps) {
  const { entry, error, isTyping } = day
  const { scheduling, items } = actions
  const overview = useOverviewPanelState()
  const { containerRef, isDesktop, onOpenChange: setOverviewOpen } = overview
  const chats = useDayChats(day, initiallyOpenChats, () => setOverviewOpen(false))
  const isOverviewVisible = overview.isOpen && !chats.isOpen
  const overviewButton = useRef<HTMLButtonElement>(null)
  useSaveBeforeLeaving(day.autosave)

  const fadeOut = isTyping && !entry?.is_finished && !isOverviewVisible && !chats.isOpen
  const toggleOverview = useCallback(() => setOverviewOpen(!isOverviewVisible), [isOverviewVisible, setOverviewOpen])
  useTitleBarContent(
    useMemo(
      () => ({
        actionMenuItems: items,
        trailingActions: (
          <PanelToggle
            ref={overviewButton}
            label="Day overview"
            panelName="day overview"
            panelId="entry-overview-panel"
            isOpen={isOverviewVisible}
            disabled={chats.isOpen}
            onClick={toggleOverview}
          >
            <PanelRight />
          </PanelToggle>
        ),
        chatToggle: chats.toggle,
        fadeOut,
      }),
      [items, isOverviewVisible, toggleOverview, chats.isOpen, chats.toggle, fadeOut],
    ),
  )

  const closeOverview = () => {
    setOverviewOpen(false)
    focusPanelToggle(overviewButton)
  }

  return (
    <div
      ref={containerRef}
      className="relative grid h-full grid-rows-1 transition-[grid-template-columns] duration-(--time-move) group-data-still/split:transition-none @min-[50rem]/journal:grid-cols-[minmax(0,1fr)_var(--chats,0px)]"
    >
      <main
        aria-label={format(date, 'EEEE, MMMM d, yyyy')}
        className={cn('h-full min-w-0', chats.isOpen && '@max-[50rem]/journal:invisible')}
      >
        <PageContainer
          className="transition-[padding] duration-180 ease-out motion-reduce:transition-none"
          style={{ paddingRight: isOverviewVisible && isDesktop ? `${OVERVIEW_PANEL_WIDTH_REM}rem` : 0 }}
          contentClassName="flex max-w-write flex-1 flex-col pb-0 sm:px-5"
        >
          {children}
        </PageContainer>
      </main>
      {isOverviewVisible && (
        <DayOverviewPanel
          date={day.day}
          wordCount={entry?.word_count ?? 0}
          isDesktop={isDesktop}
          onClose={closeOverview}
          entryId={entry?.id}
          isFinished={entry?.is_finished === true}
          isEntryLoading={entry === undefined && !error}
          isEntryError={error !== null}
          scheduling={scheduling.data}
          isSchedulingError={scheduling.isError}
          canFinish={actions.canFinish}
          isActionPending={actions.isPending}
          onFinish={() => actions.openActionDialog('mark-finished')}
          onEdit={() => actions.openActionDialog('edit-entry')}
          onReloadEntry={day.reload}
          onReloadStatus={() => void scheduling.refetch()}
        />
      )}
      {chats.panel}
    </div>
  )
}
