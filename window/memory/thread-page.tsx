import { useCallback, useMemo, useState } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import type { ThreadDetail } from '#shared/threads.ts'
import { parseThreadType, useThreadDetail, useThreadTimeline } from '../data/threads.ts'
import { PageContainer } from '../frame/page/page-container.tsx'
import { PageHeader } from '../frame/page/page-header.tsx'
import { PinMenuItem } from '../frame/page/pin-menu-item.tsx'
import { ThreadActionsMenu } from '../frame/page/thread-actions-menu.tsx'
import { PeekDialogHeader } from '../frame/peek/peek-dialog-shell.tsx'
import { useTitleBarContent } from '../frame/title-bar/title-bar-slots.tsx'
import { Alert, AlertDescription } from '../ui/alert.tsx'
import { cn } from '../ui/cn.ts'
import { ScrollArea } from '../ui/scroll-area.tsx'
import { snakeCaseToTitle } from '../ui/snake-case-to-title.ts'
import { Spinner } from '../ui/spinner.tsx'
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../ui/tabs.tsx'
import { ThreadMentionsHeatmap } from './heatmap/thread-mentions-heatmap.tsx'
import { MemoryCard } from './memory-card.tsx'
import { CenteredNotFoundState, LoadingState } from './page-states.tsx'
import { ThreadMediaTab } from './thread-media-tab.tsx'
import { ThreadTimeline } from './timeline/thread-timeline.tsx'
import type { TimelineFocusRequest } from './timeline/use-timeline-view.ts'

interface ThreadPageProps {
  threadId: string
  onDeleted?: () => void
  onOpenFullPage?: () => void
  presentation?: 'page' | 'dialog'
}

/** Shows a thread and its moments, either as a page or in a dialog over another page. */
export function ThreadPage({ threadId, onDeleted, onOpenFullPage, presentation = 'page' }: ThreadPageProps) {
  const { data: thread, isPending } = useThreadDetail(threadId)
  const body = isPending ? (
    <LoadingState>Gathering this thread</LoadingState>
  ) : thread ? (
    <ThreadBody key={thread.id} thread={thread} />
  ) : (
    <CenteredNotFoundState
      title="Thread not found"
      description="This thread may have been deleted or you don't have access to it."
    />
  )

  if (presentation === 'page') {
    return (
      <main className="h-full">
        {thread && <TitleBarPinMenuItem threadId={thread.id} />}
        <PageContainer contentClassName="flex max-w-none flex-1 flex-col pb-0">{body}</PageContainer>
      </main>
    )
  }
  return (
    <>
      <PeekDialogHeader onOpenFullPage={onOpenFullPage}>
        {thread && (
          <ThreadActionsMenu
            thread={thread}
            menuItems={<PinMenuItem target={{ type: 'thread', id: thread.id }} />}
            onDeleted={() => onDeleted?.()}
          />
        )}
      </PeekDialogHeader>
      <ScrollArea className="flex-1">
        <div className="mx-auto flex min-h-full max-w-208 flex-col px-6 pt-3">{body}</div>
      </ScrollArea>
    </>
  )
}

/** Puts the "Pin to sidebar" item into the thread's menu in the title bar. Renders nothing itself. */
function TitleBarPinMenuItem({ threadId }: { threadId: string }) {
  useTitleBarContent(
    useMemo(() => ({ actionMenuItems: <PinMenuItem target={{ type: 'thread', id: threadId }} /> }), [threadId]),
  )
  return null
}

/**
 * Gives the header and the tabs the same width as the list on the threads page, so that both pages have the same left
 * edge. Only the history uses the full width.
 */
const columnClassName = 'mx-auto w-full max-w-[calc(var(--container-wide)-4rem)]'

function ThreadBody({ thread }: { thread: ThreadDetail }) {
  const [tab, setTab] = useState('overview')
  const [focusRequest, setFocusRequest] = useState<TimelineFocusRequest>()
  const [toolbarHost, setToolbarHost] = useState<HTMLElement | null>(null)
  const isHistory = tab === 'history'

  const showDayInHistory = useCallback((dateKey: DayKey) => {
    setFocusRequest({ dateKey })
    setTab('history')
  }, [])
  const lastYear = thread.lastMomentDate ? Number(thread.lastMomentDate.slice(0, 4)) : undefined
  const defaultYear = lastYear && Math.min(lastYear, new Date().getFullYear())

  return (
    <>
      <PageHeader title={<ThreadTitle thread={thread} />} className={columnClassName} />
      <Tabs value={tab} onValueChange={setTab} className="mt-3 flex-1 gap-0">
        <div className={cn('flex items-center justify-between gap-4 border-line border-b', columnClassName)}>
          <TabsList variant="line" aria-label="Thread content">
            <TabsTrigger value="overview">Overview</TabsTrigger>
            <TabsTrigger value="history">History</TabsTrigger>
            <TabsTrigger value="media">Media</TabsTrigger>
          </TabsList>
          <div ref={setToolbarHost} />
        </div>
        <TabsContent value="overview" className={cn('flex-none pt-6 pb-24', columnClassName)}>
          <div className="grid max-w-page grid-cols-[minmax(0,1fr)] gap-10">
            <MemoryCard threadId={thread.id} />
            <ThreadMentionsHeatmap threadId={thread.id} onSelectDate={showDayInHistory} defaultYear={defaultYear} />
          </div>
        </TabsContent>
        {/* Stays mounted, so that the timeline keeps its zoom and position while another tab is open. */}
        <TabsContent value="history" keepMounted className="-mx-6 flex min-h-80 flex-col sm:-mx-8 [[hidden]]:hidden">
          <HistoryTab thread={thread} active={isHistory} toolbarHost={toolbarHost} focusRequest={focusRequest} />
        </TabsContent>
        <TabsContent value="media" className={cn('flex-none pt-7 pb-24', columnClassName)}>
          <ThreadMediaTab threadId={thread.id} />
        </TabsContent>
      </Tabs>
    </>
  )
}

function ThreadTitle({ thread: { name, type } }: { thread: ThreadDetail }) {
  if (name?.trim()) return name
  return <span className="text-ink-faint">{type ? `${snakeCaseToTitle(type)} thread` : 'Untitled thread'}</span>
}

interface HistoryTabProps {
  thread: ThreadDetail
  active: boolean
  toolbarHost: HTMLElement | null
  focusRequest: TimelineFocusRequest | undefined
}

function HistoryTab({ thread, active, ...timeline }: HistoryTabProps) {
  const { data: moments, error } = useThreadTimeline(thread.id, active)
  if (moments?.length) {
    return (
      <ThreadTimeline
        type={parseThreadType(thread.type) ?? 'INTEREST'}
        moments={moments}
        keyMoments={thread.keyMoments}
        active={active}
        {...timeline}
      />
    )
  }
  return (
    <div className="grid flex-1 place-items-center p-8 text-center text-ink-soft text-ui">
      <HistoryPlaceholder error={error} isLoading={moments === undefined} />
    </div>
  )
}

function HistoryPlaceholder({ error, isLoading }: { error: Error | null; isLoading: boolean }) {
  if (error) {
    return (
      <Alert variant="destructive">
        <AlertDescription>{error.message || 'This thread’s history couldn’t be loaded.'}</AlertDescription>
      </Alert>
    )
  }
  if (isLoading) {
    return (
      <p role="status" className="flex items-center gap-2.5 appear-late">
        <Spinner role="presentation" aria-hidden /> Loading history…
      </p>
    )
  }
  return (
    <div>
      <p className="font-book text-h3 text-ink">No moments yet</p>
      <p className="mt-1">Moments connected to this thread will appear here.</p>
    </div>
  )
}
