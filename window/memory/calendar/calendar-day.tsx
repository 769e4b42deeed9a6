import { format, isSameDay } from 'date-fns'
import { MessageCircle } from 'lucide-react'
import { type KeyboardEvent, memo, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { pluralize } from '#shared/pluralize.ts'
import { cn } from '../../ui/cn.ts'
import { CalendarDayPhotos } from './calendar-day-photos.tsx'
import { analysisLabel, type DayState, dayStateOf } from './day-state.ts'
import type { CalendarDayData } from './use-calendar-days.ts'

interface CalendarDayProps {
  day: Date
  isInMonth: boolean
  today: Date
  data: CalendarDayData | undefined
  chatCount: number
  showsPhotos: boolean
  /** The one day that the Tab key reaches. */
  isRoving: boolean
  photoRevision: number
  onOpen: (day: Date) => void
  onFocus: (day: Date) => void
  onKeyDown: (event: KeyboardEvent, day: Date) => void
}

/** A day is a tiny page: its lines stand for its length, and a photo fills it. */
export const CalendarDay = memo(function CalendarDay({
  day,
  today,
  data,
  chatCount,
  isRoving,
  ...props
}: CalendarDayProps) {
  const state = dayStateOf(data?.entry, data?.analysis)
  const isToday = isSameDay(day, today)
  const isAhead = day > today && !data // written further east, an entry may be of tomorrow
  const tabIndex = isRoving ? 0 : -1
  const [isPointed, setPointed] = useState(false)
  // A day of another month steps back, all but its number.
  const faint = props.isInMonth ? undefined : 'opacity-45'

  return (
    // biome-ignore lint/a11y/useSemanticElements: a table could not stretch its rows to the height of the page.
    // biome-ignore lint/a11y/useFocusableInteractive: the buttons inside are.
    <div
      role="gridcell"
      className="group/day relative isolate min-h-0 min-w-0 p-[3px]"
      onFocus={() => props.onFocus(day)}
      onPointerEnter={() => setPointed(true)}
      onPointerLeave={() => setPointed(false)}
    >
      <button
        type="button"
        data-calendar-date={toDayKey(day)}
        data-entry-state={state}
        data-reflection-count={chatCount}
        aria-label={`Open journal for ${nameOf(day, data, chatCount)}`}
        aria-current={isToday ? 'date' : undefined}
        disabled={isAhead}
        tabIndex={tabIndex}
        onClick={() => props.onOpen(day)}
        onKeyDown={(event) => props.onKeyDown(event, day)}
        className={cn(
          'relative z-10 flex size-full flex-col overflow-hidden rounded-control p-2 text-left -outline-offset-1 transition-colors',
          !props.showsPhotos && 'enabled:hover:bg-hover',
        )}
      >
        <span
          className={numberClassName({
            state,
            isToday: isToday && props.isInMonth,
            isInMonth: props.isInMonth,
            hasPhoto: props.showsPhotos,
            isAhead,
          })}
        >
          <span>
            {day.getDate() === 1 && (
              <span className={cn(props.showsPhotos && 'max-sm:hidden')}>{format(day, 'MMM ')}</span>
            )}
            {format(day, 'd')}
          </span>
        </span>
        {chatCount > 0 && (
          <ChatCount
            count={chatCount}
            className={cn(
              state === 'failed' || state === 'paused' ? 'right-6' : 'right-1.5',
              props.showsPhotos ? 'bg-black/55 text-white' : 'text-ink-faint',
              faint,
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
        {data && !props.showsPhotos && (
          <Lines day={day} words={data.entry.word_count ?? 0} state={state} className={faint} />
        )}
      </button>
      {props.showsPhotos && data && (
        <CalendarDayPhotos
          key={data.entry.id}
          images={data.photos}
          availabilityRevision={props.photoRevision}
          tabIndex={tabIndex}
          isReached={isRoving || isPointed}
          pictureClassName={faint}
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

/** What a screen reader says of a day. */
function nameOf(day: Date, data: CalendarDayData | undefined, chatCount: number): string {
  const parts = [format(day, 'EEEE, MMMM d, yyyy')]
  if (data) parts.push(data.entry.is_finished ? 'entry' : 'draft')
  if (chatCount > 0) parts.push(`${chatCount} ${pluralize(chatCount, 'chat', 'chats')}`)
  if (data) {
    const { entry, photos, analysis, isCheckingAnalysis } = data
    if (photos.length > 0) parts.push(`${photos.length} ${pluralize(photos.length, 'photo', 'photos')}`)
    if (entry.is_finished) parts.push(analysisLabel(analysis, isCheckingAnalysis).toLowerCase())
  }
  return parts.join(', ')
}

interface NumberLook {
  state: DayState
  isToday: boolean
  isInMonth: boolean
  hasPhoto: boolean
  isAhead: boolean
}

function numberClassName({ state, isToday, isInMonth, hasPhoto, isAhead }: NumberLook): string {
  const badge = '-m-0.5 grid h-6 min-w-6 place-items-center rounded-full px-1'
  const look = () => {
    if (isToday) return cn(badge, 'bg-pen font-semibold text-on-pen')
    if (hasPhoto) return cn(badge, 'bg-black/55 font-medium text-white')
    if (isAhead) return cn('text-ink-ghost', !isInMonth && 'opacity-45')
    return state === 'empty' || !isInMonth ? 'text-ink-faint' : 'font-medium text-ink'
  }
  return cn('w-fit text-label tabular-nums', look())
}

const WORDS_A_LINE = 130
const MOST_LINES = 6
/** From one line to the next, in pixels. */
const LEADING = 8

interface LinesProps {
  day: Date
  words: number
  state: DayState
  className: string | undefined
}

/** Wet ink for a draft. While the day is analysed, its last line breathes. */
function Lines({ day, words, state, className }: LinesProps) {
  const count = Math.max(1, Math.min(Math.ceil(words / WORDS_A_LINE), MOST_LINES))
  // Ragged like handwriting, and the same at every visit.
  const full = Array.from({ length: count - 1 }, (_, line) => 82 + ((day.getDate() * 7 + line * 5) % 18))
  const last = 28 + ((words * 7) % 45)
  const isBreathing = state === 'analysing' || state === 'queued'
  return (
    <span
      aria-hidden
      className={cn(
        'mt-3',
        state === 'draft' ? 'text-pen' : 'text-ink-ghost forced-colors:text-[CanvasText]',
        className,
      )}
    >
      <Strokes lengths={isBreathing ? full : [...full, last]} />
      {isBreathing && <Strokes lengths={[last]} className="animate-wait" />}
    </span>
  )
}

/** One element for all: a month has hundreds of lines. */
function Strokes({ lengths, className }: { lengths: number[]; className?: string }) {
  const stroke = (length: number, line: number) => {
    return `linear-gradient(currentColor 0 0) 0 ${line * LEADING}px / ${length}% 2px no-repeat`
  }
  return (
    <i
      className={cn('block', className)}
      style={{ height: lengths.length * LEADING, background: lengths.map(stroke).join(', ') }}
    />
  )
}
