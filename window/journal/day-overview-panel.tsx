import type { DayKey } from '#shared/day-key.ts'
import { pluralize } from '#shared/pluralize.ts'
import { useJournalChats } from '../data/entry-chats.ts'
import { useMomentsByEntry, useThreadRelationsByEntry } from '../data/moments.ts'
import { OverviewItem, OverviewLoadState, OverviewPanel, OverviewSection } from '../frame/page/overview-panel.tsx'
import { useDetailPeekNavigation } from '../frame/peek/peek-navigation.tsx'
import { EntryAnalysisStatus, type EntryAnalysisStatusProps } from './entry-analysis-status.tsx'

interface DayOverviewPanelProps extends EntryAnalysisStatusProps {
  date: DayKey
  wordCount: number
  isDesktop: boolean
  onClose: () => void
}

/** A panel with the day's word count, analysis status, chats, moments and threads. */
export function DayOverviewPanel({ date, wordCount, isDesktop, onClose, ...status }: DayOverviewPanelProps) {
  /**
   * Wraps an action so that it closes the panel first in small windows, where the panel would cover what the action
   * opens.
   */
  const closingPanelFirst =
    <Arguments extends unknown[]>(action: (...args: Arguments) => void) =>
    (...args: Arguments) => {
      if (!isDesktop) onClose()
      action(...args)
    }
  const { openMomentPeek, openThreadPeek, openReflectionPeek } = useDetailPeekNavigation()
  const isAnalysed = status.isFinished && status.scheduling?.kind === 'done'

  return (
    <OverviewPanel
      id="entry-overview-panel"
      title="Day overview"
      description={`Word count, entry status, chats, moments, and threads for ${date}.`}
      isDesktop={isDesktop}
      onClose={onClose}
    >
      <EntryAnalysisStatus
        {...status}
        onFinish={closingPanelFirst(status.onFinish)}
        onEdit={closingPanelFirst(status.onEdit)}
      />
      {!status.isEntryLoading && !status.isEntryError && (
        <p className="text-ink-soft tabular-nums">
          {wordCount.toLocaleString()} {pluralize(wordCount, 'word', 'words')}
        </p>
      )}
      <DayChatsList date={date} onOpenReflection={closingPanelFirst(openReflectionPeek)} />
      {isAnalysed && (
        <Memories
          entryId={status.entryId}
          openMoment={closingPanelFirst(openMomentPeek)}
          openThread={closingPanelFirst(openThreadPeek)}
        />
      )}
    </OverviewPanel>
  )
}

interface DayChatsListProps {
  date: DayKey
  onOpenReflection: (reflectionId: string, messageId: string) => void
}

/** Lists all chats that contain a message from this day. */
function DayChatsList({ date, onOpenReflection }: DayChatsListProps) {
  const { data: chats = [], isPending, isError, refetch } = useJournalChats(date, date)
  return (
    <>
      <OverviewLoadState label="chats" pending={isPending} error={isError} retry={() => void refetch()} />
      {chats.length > 0 && (
        <OverviewSection title="Chats" count={chats.length}>
          {chats.map(({ reflectionId, title, messageId }) => (
            <OverviewItem key={reflectionId} onClick={() => onOpenReflection(reflectionId, messageId)}>
              {title?.trim() || 'Untitled chat'}
            </OverviewItem>
          ))}
        </OverviewSection>
      )}
    </>
  )
}

interface MemoriesProps {
  entryId: string | undefined
  openMoment: (momentId: string) => void
  openThread: (threadId: string) => void
}

function Memories({ entryId, openMoment, openThread }: MemoriesProps) {
  const moments = useMomentsByEntry(entryId)
  const relations = useThreadRelationsByEntry(entryId)
  const threads = new Map(relations.data?.map(({ thread_id, thread_name }) => [thread_id, thread_name]))
  const reload = () => {
    void moments.refetch()
    void relations.refetch()
  }

  return (
    <>
      <OverviewLoadState
        label="memories"
        pending={moments.isPending || relations.isPending}
        error={moments.isError || relations.isError}
        retry={reload}
      />
      {moments.data && moments.data.length > 0 && (
        <OverviewSection title="Moments" count={moments.data.length}>
          {moments.data.map(({ id, name }) => (
            <OverviewItem key={id} onClick={() => openMoment(id)}>
              {name?.trim() || 'Untitled moment'}
            </OverviewItem>
          ))}
        </OverviewSection>
      )}
      {threads.size > 0 && (
        <OverviewSection title="Threads" count={threads.size}>
          {[...threads].map(([id, name]) => (
            <OverviewItem key={id} onClick={() => openThread(id)}>
              {name?.trim() || 'Untitled thread'}
            </OverviewItem>
          ))}
        </OverviewSection>
      )}
    </>
  )
}
