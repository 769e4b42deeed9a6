import { format, isSameDay } from 'date-fns'
import { MessageCircle } from 'lucide-react'
import { type KeyboardEvent, memo, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { pluralize } from '#shared/pluralize.ts'
import { cn } from '../../ui/cn.ts'
import { CalendarDayPhotos } from './calendar-day-photos.tsx'
import { analysisLabel, type DayState, getDayState } from './day-state.ts'
import type { CalendarDayData } from './use-calendar-days.ts'

interface CalendarDayProps {
  day: Date
  isInMonth: boolean
  today: Date
  data: CalendarDayData | undefined
  chatCount: number
  showsImages: boolean
  /**
   * Whether the Tab key reaches this day. Only one day of the calendar is a tab stop; the arrow keys lead to the
   * others.
   */
  isTabStop: boolean
  imageRevision: number
  onOpen: (day: Date) => void
  onFocus: (day: Date) => void
  onKeyDown: (event: KeyboardEvent, day: Date) => void
}

/**
 * A day in the calendar, drawn like a small page. Its lines show how long the entry is. If the entry has images, they
 * cover the page instead.
 */
export const CalendarDay = memo(function CalendarDay({
  day,
  today,
  data,
  chatCount,
  isTabStop,
  ...props
}: CalendarDayProps) {
  const state = getDayState(data?.entry, data?.analysis)
  const isToday = isSameDay(day, today)
  const isEmptyFutureDay = day > today && !data // an entry written in a time zone further east can have tomorrow's date
  const tabIndex = isTabStop ? 0 : -1
  const [isHovered, setHovered] = useState(false)
  // Everything but the number of the day is faded if the day belongs to a neighbouring month.
  const fadedClassName = props.isInMonth ? undefined : 'opacity-45'

  return (
    // biome-ignore lint/a11y/useSemanticElements: a table can't stretch its rows to the height of the page.
    // biome-ignore lint/a11y/useFocusableInteractive: its buttons can get the focus.
    <div
      role="gridcell"
      className="group/day relative isolate min-h-0 min-w-0 p-[3px]"
      onFocus={() => props.onFocus(day)}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <button
        type="button"
        data-calendar-date={toDayKey(day)}
        data-entry-state={state}
        data-reflection-count={chatCount}
        aria-label={`Open journal for ${describeDay(day, data, chatCount)}`}
        aria-current={isToday ? 'date' : undefined}
        disabled={isEmptyFutureDay}
        tabIndex={tabIndex}
        onClick={() => props.onOpen(day)}
        onKeyDown={(event) => props.onKeyDown(event, day)}
        className={cn(
          'relative z-10 flex size-full flex-col overflow-hidden rounded-control p-2 text-left -outline-offset-1 transition-colors',
          !props.showsImages && 'enabled:hover:bg-hover',
        )}
      >
        <span
          className={dayNumberClassName({
            state,
            isToday: isToday && props.isInMonth,
            isInMonth: props.isInMonth,
            hasImage: props.showsImages,
            isEmptyFutureDay,
          })}
        >
          <span>
            {day.getDate() === 1 && (
              <span className={cn(props.showsImages && 'max-sm:hidden')}>{format(day, 'MMM ')}</span>
            )}
            {format(day, 'd')}
          </span>
        </span>
        {chatCount > 0 && (
          <ChatCount
            count={chatCount}
            className={cn(
              state === 'failed' || state === 'paused' ? 'right-6' : 'right-1.5',
              props.showsImages ? 'bg-black/55 text-white' : 'text-ink-faint',
              fadedClassName,
            )}
          />
        )}
        {state === 'failed' && (
          <i title="Analysis failed" className="absolute top-3.5 right-3 size-1.5 rounded-full bg-danger" />
        )}
        {state === 'paused' && (
          <i
            title="Analysis paused"
            className="absolute top-3.5 right-3 size-2 rounded-full border-[1.5px] border-warning"
          />
        )}
        {data && !props.showsImages && (
          <EntryLines day={day} wordCount={data.entry.word_count ?? 0} state={state} className={fadedClassName} />
        )}
      </button>
      {props.showsImages && data && (
        <CalendarDayPhotos
          key={data.entry.id}
          images={data.images}
          availabilityRevision={props.imageRevision}
          tabIndex={tabIndex}
          showsControls={isTabStop || isHovered}
          imageClassName={fadedClassName}
          label={`Photos for ${format(day, 'MMMM d, yyyy')}`}
        />
      )}
    </div>
  )
})

function ChatCount({ count, className }: { count: number; className: string }) {
  return (
    <span
      className={cn(
        'absolute top-1.5 flex h-6 items-center gap-1 rounded-full px-1.5 text-note tabular-nums',
        className,
      )}
    >
      <MessageCircle className="size-3" />
      {count > 1 && count}
    </span>
  )
}

/** Returns what a screen reader says about a day: its date, entry, chats, images and analysis status. */
function describeDay(day: Date, data: CalendarDayData | undefined, chatCount: number): string {
  const parts = [format(day, 'EEEE, MMMM d, yyyy')]
  if (data) parts.push(data.entry.is_finished ? 'entry' : 'draft')
  if (chatCount > 0) parts.push(`${chatCount} ${pluralize(chatCount, 'chat', 'chats')}`)
  if (data) {
    const { entry, images, analysis, isCheckingAnalysis } = data
    if (images.length > 0) parts.push(`${images.length} ${pluralize(images.length, 'photo', 'photos')}`)
    if (entry.is_finished) parts.push(analysisLabel(analysis, isCheckingAnalysis).toLowerCase())
  }
  return parts.join(', ')
}

interface DayNumberOptions {
  state: DayState
  isToday: boolean
  isInMonth: boolean
  hasImage: boolean
  isEmptyFutureDay: boolean
}

function dayNumberClassName({ state, isToday, isInMonth, hasImage, isEmptyFutureDay }: DayNumberOptions): string {
  const base = 'w-fit text-label tabular-nums'
  const badge = '-m-0.5 grid h-6 min-w-6 place-items-center rounded-full px-1'
  if (isToday) return cn(base, badge, 'bg-pen font-semibold text-on-pen')
  if (hasImage) return cn(base, badge, 'bg-black/55 font-medium text-white')
  if (isEmptyFutureDay) return cn(base, 'text-ink-ghost', !isInMonth && 'opacity-45')
  const isFaint = state === 'empty' || !isInMonth
  return cn(base, isFaint ? 'text-ink-faint' : 'font-medium text-ink')
}

const WORDS_PER_LINE = 130
const MAX_LINES = 6
const LINE_DISTANCE = 8

interface EntryLinesProps {
  day: Date
  wordCount: number
  state: DayState
  className: string | undefined
}

/**
 * Lines that show how long the entry is. Drafts have another colour. While the entry is analysed, the last line pulses.
 */
function EntryLines({ day, wordCount, state, className }: EntryLinesProps) {
  const lineCount = Math.max(1, Math.min(Math.ceil(wordCount / WORDS_PER_LINE), MAX_LINES))
  // The lines differ in length like handwriting. Their widths, in percent, are calculated from the day and the word
  // count, so that they are the same each time.
  const fullLineWidths = Array.from({ length: lineCount - 1 }, (_, line) => 82 + ((day.getDate() * 7 + line * 5) % 18))
  const lastLineWidth = 28 + ((wordCount * 7) % 45)
  const isPulsing = state === 'analysing' || state === 'queued'
  return (
    <span
      aria-hidden
      className={cn(
        'mt-3',
        state === 'draft' ? 'text-pen' : 'text-ink-ghost forced-colors:text-[CanvasText]',
        className,
      )}
    >
      <HorizontalLines widths={isPulsing ? fullLineWidths : [...fullLineWidths, lastLineWidth]} />
      {isPulsing && <HorizontalLines widths={[lastLineWidth]} className="animate-wait" />}
    </span>
  )
}

/** Draws all lines as backgrounds of a single element, because a month has hundreds of lines. */
function HorizontalLines({ widths, className }: { widths: number[]; className?: string }) {
  const createLine = (width: number, line: number) => {
    const position = `0 ${line * LINE_DISTANCE}px`
    const size = `${width}% 2px`
    return `linear-gradient(currentColor 0 0) ${position} / ${size} no-repeat`
  }
  return (
    <i
      className={cn('block', className)}
      style={{ height: widths.length * LINE_DISTANCE, background: widths.map(createLine).join(', ') }}
    />
  )
}
