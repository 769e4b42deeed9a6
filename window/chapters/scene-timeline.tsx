import type { ChapterTimeline, ChapterTimelineItem } from '#shared/chapter-document.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { useOpenCitationSource } from '../chat/messages/message-markdown.tsx'
import { cn } from '../ui/cn.ts'
import { chapterSceneTimelineOrientation, type TimelineOrientation } from './scene-layout.ts'

interface SceneTimelineProps {
  timeline: ChapterTimeline
  period: SynthesisPeriod
  sceneIndex: number
  citations: ReflectionCitation[]
}

export function SceneTimeline({ timeline, period, sceneIndex, citations }: SceneTimelineProps) {
  const orientation = chapterSceneTimelineOrientation(period, sceneIndex)
  return (
    <ol className="mt-9 grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-x-8 gap-y-12">
      {timeline.items.map((item) => (
        <li key={`${item.date} ${item.title}`} className="border-line border-t pt-5">
          <ChapterTimelineItemCard item={item} orientation={orientation} citations={citations} />
        </li>
      ))}
    </ol>
  )
}

interface ChapterTimelineItemCardProps {
  item: ChapterTimelineItem
  orientation: TimelineOrientation
  citations: ReflectionCitation[]
}

/**
 * A day of the timeline. If the chapter cites a moment as the source for this day, clicking the day opens that moment.
 */
function ChapterTimelineItemCard({ item, orientation, citations }: ChapterTimelineItemCardProps) {
  const openSource = useOpenCitationSource()
  const moment = citations.find(({ key, type }) => key === item.sourceKey && type === 'moment')
  const content = (
    <>
      <time
        dateTime={item.date}
        className={cn(
          'block font-book text-[4.5rem]/[4.5rem] font-light',
          orientation === 'vertical' && 'sm:h-32 sm:rotate-180 sm:[writing-mode:vertical-rl]',
        )}
      >
        {dayOfMonthText(item.date)}
      </time>
      <span className="mt-3 block text-ui font-medium wrap-anywhere [unicode-bidi:plaintext]">{item.title}</span>
      <span className="mt-1 block text-label text-ink-soft text-pretty wrap-anywhere [unicode-bidi:plaintext]">
        {item.text}
      </span>
    </>
  )
  if (!moment) return content
  return (
    <button
      type="button"
      aria-label={`Open Moment source: ${moment.title ?? moment.label}`}
      title="Open moment"
      onClick={() => openSource(moment)}
      className="block w-full rounded-control text-left text-ink outline-offset-4 transition-colors hover:text-link"
    >
      {content}
    </button>
  )
}

/** Returns "7" for "2025-03-07". */
function dayOfMonthText(date: string): string {
  const dayOfMonth = Number(date.slice('YYYY-MM-'.length))
  return String(dayOfMonth)
}
