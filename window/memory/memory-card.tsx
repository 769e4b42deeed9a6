import { formatDistance, isToday, startOfDay } from 'date-fns'
import { RefreshCw } from 'lucide-react'
import { useId } from 'react'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import type { ResurfacedMoment } from '#shared/moments.ts'
import { useResurfacedMoment } from '../data/moments.ts'
import { parseMentionDate, useThreadRandomMoment } from '../data/threads.ts'
import { useDetailPeekNavigation } from '../frame/peek/peek-navigation.tsx'
import { Button } from '../ui/button.tsx'
import { cn } from '../ui/cn.ts'
import { plainName } from './plain-name.ts'

const TRIES_FOR_ANOTHER = 5

/** Brings back something that was written: from a thread, or from the whole journal. */
export function MemoryCard({ threadId }: { threadId?: string }) {
  const ofJournal = useResurfacedMoment({ enabled: threadId === undefined })
  const ofThread = useThreadRandomMoment(threadId)
  const { data: moment, isPending, isFetching, refetch } = threadId === undefined ? ofJournal : ofThread
  const { openMomentPeek } = useDetailPeekNavigation()
  const quoteId = useId()
  // Takes up the place of two lines, so that hardly anything below moves for a memory.
  if (isPending) return <div className="min-h-34" />
  const quote = moment && memoryQuote(moment)
  if (!quote) return null

  const showAnother = async () => {
    for (let attempt = 0; attempt < TRIES_FOR_ANOTHER; attempt++) {
      const { data } = await refetch()
      if (data?.id !== moment.id) return
    }
  }
  const title = plainName(moment.name) || 'Untitled memory'
  return (
    <section className="-mx-5 min-h-34">
      <div className="relative">
        <button
          type="button"
          aria-label={`Open moment: ${title}`}
          aria-describedby={quoteId}
          onClick={() => openMomentPeek(moment.id)}
          className="grid w-full grid-cols-[2.75rem_minmax(0,1fr)] rounded-card px-5 py-4 text-left transition-colors hover:bg-hover"
        >
          <span aria-hidden className="h-8 font-book text-[4.25rem] text-pen/65 leading-[4.25rem]">
            “
          </span>
          <span className="min-w-0">
            <bdi id={quoteId} className="line-clamp-3 font-book text-ink text-pretty text-quote wrap-anywhere">
              {quote}
            </bdi>
            <span className="mt-3 flex gap-2 pr-8 text-ink-faint text-label">
              <bdi className="truncate font-medium text-ink-soft">{title}</bdi>
              <time dateTime={moment.date ?? undefined} className="shrink-0">
                {memoryRelativeDate(moment.date)}
              </time>
            </span>
          </span>
        </button>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label="Show another memory"
          title="Show another memory"
          disabled={isFetching}
          onClick={() => void showAnother()}
          className="absolute right-4 bottom-3.5 text-ink-faint"
        >
          <RefreshCw className={cn('size-3.5', isFetching && 'animate-spin')} />
        </Button>
      </div>
    </section>
  )
}

/** The user's own words: a quote from the moment, or else how it begins. */
function memoryQuote({ quote, content }: ResurfacedMoment): string {
  const isInBlocks = quote?.trimStart().startsWith('[{') // as older names are
  const words = isInBlocks ? plainName(quote) : momentMarkdownToPlainText(quote)
  const [first = '', ...rest] = words || momentMarkdownToPlainText(content)
  return first.toLocaleUpperCase() + rest.join('')
}

function memoryRelativeDate(day: string | null): string {
  const date = parseMentionDate(day)
  if (!date) return 'In the past'
  return isToday(date) ? 'today' : formatDistance(startOfDay(date), startOfDay(new Date()), { addSuffix: true })
}
