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
import { isBlockJson, plainMomentName } from './plain-moment-name.ts'

/**
 * How many times to ask for a different memory before giving up. Memories are chosen at random, so the same one can be
 * returned again.
 */
const MAX_REFETCHES = 5

/**
 * Reminds the user of an earlier moment, from one thread or from the whole journal. Shows nothing if there is no such
 * moment.
 */
export function MemoryCard({ threadId }: { threadId?: string }) {
  const journalMemory = useResurfacedMoment({ enabled: threadId === undefined })
  const threadMemory = useThreadRandomMoment(threadId)
  const { data: moment, isPending, isFetching, refetch } = threadId === undefined ? journalMemory : threadMemory
  const { openMomentPeek } = useDetailPeekNavigation()
  const quoteId = useId()
  // Reserve the space of a quote with two lines, so that the content below hardly moves when the memory appears.
  if (isPending) return <div className="min-h-34" />
  const quote = moment && memoryQuote(moment)
  if (!quote) return null

  const showAnother = async () => {
    for (let attempt = 0; attempt < MAX_REFETCHES; attempt++) {
      const { data } = await refetch()
      if (data?.id !== moment.id) return
    }
  }
  const title = plainMomentName(moment.name) || 'Untitled memory'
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

/** Returns a quote from the moment, or the moment's own text if it has no quote. */
function memoryQuote({ quote, content }: ResurfacedMoment): string {
  // An older quote can be stored as the JSON of editor blocks. `plainMomentName` converts this format to plain text,
  // because older names of moments have it, too.
  const quoteText = quote && isBlockJson(quote) ? plainMomentName(quote) : momentMarkdownToPlainText(quote)
  return capitalizeFirstLetter(quoteText || momentMarkdownToPlainText(content))
}

function capitalizeFirstLetter(text: string): string {
  const [firstLetter = '', ...otherLetters] = text
  return firstLetter.toLocaleUpperCase() + otherLetters.join('')
}

function memoryRelativeDate(day: string | null): string {
  const date = parseMentionDate(day)
  if (!date) return 'In the past'
  return isToday(date) ? 'today' : formatDistance(startOfDay(date), startOfDay(new Date()), { addSuffix: true })
}
