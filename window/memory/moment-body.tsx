import { format } from 'date-fns'
import { useMemo, useState } from 'react'
import { useThreadRelationsByEntry } from '../data/moments.ts'
import { parseMentionDate, threadDisplayName } from '../data/threads.ts'
import { PageHeader } from '../frame/page/page-header.tsx'
import { useDetailPeekNavigation } from '../frame/peek/peek-navigation.tsx'
import { Popover, PopoverContent } from '../ui/popover.tsx'
import { MomentImageCarousel } from './moment-image-carousel.tsx'
import { findLinkedThreads, type LinkedThread } from './moment-links.ts'
import { MomentMarkdown } from './moment-markdown.tsx'
import type { ShownMoment } from './moment-page.tsx'

export function MomentBody({ moment }: { moment: ShownMoment }) {
  const { id, name, content, entry_id } = moment
  const { data: relations } = useThreadRelationsByEntry(entry_id ?? undefined)
  const linkedThreads = useMemo(() => findLinkedThreads(id, relations ?? []), [id, relations])
  const { openThreadPeek } = useDetailPeekNavigation()
  const [threadChoice, setThreadChoice] = useState<ThreadChoice>()
  const date = parseMentionDate(moment.date)

  return (
    <>
      {date && <p className="text-label text-ink-faint">{format(date, 'MMMM d, yyyy')}</p>}
      <PageHeader
        className="mt-1"
        title={name?.trim() ? name : <span className="text-ink-faint">Untitled moment</span>}
      />
      <section className="mt-5">
        <MomentMarkdown
          markdown={content}
          linkedThreads={linkedThreads}
          onOpenThread={openThreadPeek}
          onChooseThreads={(threads, anchor) => setThreadChoice({ threads, anchor })}
        />
      </section>
      <MomentImageCarousel momentId={id} />
      <ThreadChoicePopover choice={threadChoice} onClose={() => setThreadChoice(undefined)} onChoose={openThreadPeek} />
    </>
  )
}

interface ThreadChoice {
  threads: LinkedThread[]
  /** The link that the user clicked. The popover opens beside it. */
  anchor: HTMLElement
}

interface ThreadChoicePopoverProps {
  choice: ThreadChoice | undefined
  onClose: () => void
  onChoose: (threadId: string) => void
}

function ThreadChoicePopover({ choice, onClose, onChoose }: ThreadChoicePopoverProps) {
  return (
    <Popover open={choice !== undefined} onOpenChange={onClose}>
      <PopoverContent
        anchor={choice?.anchor}
        align="start"
        sideOffset={6}
        aria-label="Choose related thread"
        finalFocus={() => choice?.anchor ?? null}
        className="w-64 p-1"
      >
        <p className="px-2.5 pt-2 pb-1 text-note font-medium text-ink-faint">Related threads</p>
        {choice?.threads.map((thread) => (
          <button
            key={thread.id}
            type="button"
            onClick={() => {
              onClose()
              onChoose(thread.id)
            }}
            className="flex min-h-8 w-full items-center rounded-control px-2.5 py-1 text-left text-ui wrap-anywhere -outline-offset-2 hover:bg-hover"
          >
            {threadDisplayName(thread)}
          </button>
        ))}
      </PopoverContent>
    </Popover>
  )
}
