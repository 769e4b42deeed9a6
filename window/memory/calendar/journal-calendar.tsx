import {
  addDays,
  addMonths,
  endOfWeek,
  format,
  isSameMonth,
  startOfDay,
  startOfWeek,
  subDays,
  subMonths,
} from 'date-fns'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import {
  type KeyboardEvent,
  useCallback,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
} from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Spinner } from '../../ui/spinner.tsx'
import { CalendarMonth } from './calendar-month.tsx'
import {
  calendarGridDays,
  calendarMonthAt,
  calendarMonthIndex,
  calendarRenderWindow,
  MONTH_COUNT,
  type WeekStart,
} from './months.ts'
import { useCalendarDays } from './use-calendar-days.ts'
import { useMonthScroller } from './use-month-scroller.ts'
import { useSyncCompletionCounter } from './use-sync-completion-counter.ts'

interface JournalCalendarProps {
  /** Months are numbers, as in `calendarMonthAt`. */
  initialMonth: number
  today: Date
  weekStartsOn: WeekStart
  /** Gets the month that comes into view. */
  onMonthChange: (month: number) => void
  onOpenDate: (day: Date) => void
}

/** All months of the journal one above the other, each as high as the page. */
export function JournalCalendar({
  initialMonth,
  today,
  weekStartsOn,
  onMonthChange,
  onOpenDate,
}: JournalCalendarProps) {
  const { month: index, restedMonth, goTo, scroller, scrollerProps } = useMonthScroller(initialMonth)
  const month = calendarMonthAt(index)
  // Photos, and months that are still out of view, can wait until the scroll has had its frame.
  const before = useDeferredValue(index)
  const months = calendarRenderWindow(Math.abs(index - before) <= 1 ? before : index)
  const { days, chatCounts, entries, chats } = useCalendarDays(months)
  const photoRevision = useSyncCompletionCounter()
  const [focusedDay, setFocusedDay] = useState(isSameMonth(month, today) ? today : month)
  const rovingDay = isSameMonth(focusedDay, month) ? focusedDay : month

  const reportMonth = useEffectEvent(() => onMonthChange(index))
  useEffect(() => reportMonth(), [index])

  // Only once the day's month is drawn can the day take the focus.
  const [focusWish, setFocusWish] = useState<Date>()
  useLayoutEffect(() => {
    if (!focusWish) return
    const button = `[aria-hidden=false] [data-calendar-date="${toDayKey(focusWish)}"]`
    scroller.current?.querySelector<HTMLElement>(button)?.focus({ preventScroll: true })
  }, [focusWish, scroller])

  const moveFocus = useCallback(
    (event: KeyboardEvent, day: Date) => {
      const target = dayForKey(event.key, day, weekStartsOn)
      if (!target) return
      event.preventDefault()
      if (target < calendarMonthAt(0) || (target > today && !days[toDayKey(target)])) return
      setFocusedDay(target)
      goTo(calendarMonthIndex(target))
      setFocusWish(target)
    },
    [today, weekStartsOn, days, goTo],
  )
  const step = (by: 1 | -1) => {
    const next = calendarMonthAt(calendarMonthIndex(addMonths(month, by)))
    setFocusedDay(next > today ? today : next)
    goTo(calendarMonthIndex(next))
  }
  const showToday = () => {
    setFocusedDay(today)
    goTo(calendarMonthIndex(today))
  }

  return (
    <main className="flex h-full flex-col px-6 pb-4">
      <header className="flex items-end justify-between px-2.5 pb-4">
        <h1 aria-live="polite" className="font-book text-h1 text-ink">
          {format(month, 'MMMM')} <span className="text-ink-faint">{format(month, 'yyyy')}</span>
        </h1>
        <div className="flex items-center gap-1">
          {(entries.isFetching || chats.isFetching) && (
            <Spinner aria-label="Loading journal" className="mr-2 appear-late" />
          )}
          <Button variant="ghost" onClick={showToday}>
            Today
          </Button>
          <Button
            variant="ghost"
            size="icon"
            aria-label="Previous month"
            title="Previous month"
            onClick={() => step(-1)}
          >
            <ChevronLeft />
          </Button>
          <Button variant="ghost" size="icon" aria-label="Next month" title="Next month" onClick={() => step(1)}>
            <ChevronRight />
          </Button>
        </div>
      </header>
      {entries.isError && <LoadError of="entries" onRetry={() => void entries.refetch()} />}
      {chats.isError && <LoadError of="chats" onRetry={() => void chats.refetch()} />}
      <div className="grid grid-cols-7 border-line border-b pb-2">
        {calendarGridDays(month, weekStartsOn)
          .slice(0, 7)
          .map((day) => (
            <span
              key={day.getDay()}
              className={cn(
                'px-2.5 text-note',
                day.getDay() === today.getDay() ? 'font-semibold text-ink' : 'text-ink-faint',
              )}
            >
              {format(day, 'EEE')}
            </span>
          ))}
      </div>
      <div
        {...scrollerProps}
        className="relative min-h-0 flex-1 overflow-y-auto overscroll-contain [scrollbar-width:none]"
      >
        <div style={{ height: `${MONTH_COUNT * 100}%` }} />
        {months.map((drawn) => (
          <CalendarMonth
            key={`${drawn} ${today.getTime()}`} // in another time zone its days begin at another time
            index={drawn}
            today={today}
            weekStartsOn={weekStartsOn}
            days={days}
            chatCounts={chatCounts}
            isCurrent={drawn === index}
            isBusy={drawn === index && (entries.isPending || chats.isPending)}
            showsPhotos={drawn === before || drawn === restedMonth}
            photoRevision={photoRevision}
            rovingDay={drawn === index ? toDayKey(rovingDay) : undefined}
            onOpen={onOpenDate}
            onFocus={setFocusedDay}
            onKeyDown={moveFocus}
          />
        ))}
      </div>
    </main>
  )
}

function LoadError({ of, onRetry }: { of: string; onRetry: () => void }) {
  return (
    <div
      role="alert"
      className="mx-2.5 mb-3 flex items-center gap-2 rounded-control bg-danger-wash px-3 py-1.5 text-ui"
    >
      <span className="flex-1">Couldn’t load {of}.</span>
      <Button variant="ghost" size="sm" onClick={onRetry}>
        Retry
      </Button>
    </div>
  )
}

function dayForKey(key: string, day: Date, weekStartsOn: WeekStart): Date | undefined {
  switch (key) {
    case 'ArrowLeft':
      return subDays(day, 1)
    case 'ArrowRight':
      return addDays(day, 1)
    case 'ArrowUp':
      return subDays(day, 7)
    case 'ArrowDown':
      return addDays(day, 7)
    case 'Home':
      return startOfWeek(day, { weekStartsOn })
    case 'End':
      return startOfDay(endOfWeek(day, { weekStartsOn }))
    case 'PageUp':
      return subMonths(day, 1)
    case 'PageDown':
      return addMonths(day, 1)
  }
}
