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
  /** The month to start with, as a number (see `calendarMonthAt`). */
  initialMonth: number
  today: Date
  weekStartsOn: WeekStart
  /** Called with the number of the month that has come into view. */
  onMonthChange: (month: number) => void
  onOpenDate: (day: Date) => void
}

/** A calendar that scrolls through all months. Each month is as high as the page. */
export function JournalCalendar({
  initialMonth,
  today,
  weekStartsOn,
  onMonthChange,
  onOpenDate,
}: JournalCalendarProps) {
  const { month: monthIndex, settledMonth, goTo, scroller, scrollerProps } = useMonthScroller(initialMonth)
  const month = calendarMonthAt(monthIndex)
  // While the user scrolls, images and months that are still out of view are rendered later, so that they don't delay
  // the scrolling. After a jump, the months around the new one are needed immediately.
  const deferredIndex = useDeferredValue(monthIndex)
  const isJump = Math.abs(monthIndex - deferredIndex) > 1
  const months = calendarRenderWindow(isJump ? monthIndex : deferredIndex)
  const { days, chatCounts, entries, chats } = useCalendarDays(months)
  const imageRevision = useSyncCompletionCounter()
  const [focusedDay, setFocusedDay] = useState(isSameMonth(month, today) ? today : month)
  const tabStopDay = isSameMonth(focusedDay, month) ? focusedDay : month

  const reportMonth = useEffectEvent(() => onMonthChange(monthIndex))
  useEffect(() => reportMonth(), [monthIndex])

  // Set the focus in an effect, because the day can only get it after its month has been rendered.
  const [dayToFocus, setDayToFocus] = useState<Date>()
  useLayoutEffect(() => {
    if (!dayToFocus) return
    const selector = `[aria-hidden=false] [data-calendar-date="${toDayKey(dayToFocus)}"]`
    scroller.current?.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })
  }, [dayToFocus, scroller])

  const moveFocus = useCallback(
    (event: KeyboardEvent, day: Date) => {
      const target = getDayAfterKeyPress(event.key, day, weekStartsOn)
      if (!target) return
      event.preventDefault()
      const isBeforeCalendar = target < calendarMonthAt(0)
      const isEmptyFutureDay = target > today && !days[toDayKey(target)]
      if (isBeforeCalendar || isEmptyFutureDay) return
      setFocusedDay(target)
      goTo(calendarMonthIndex(target))
      setDayToFocus(target)
    },
    [today, weekStartsOn, days, goTo],
  )
  const moveByMonths = (count: 1 | -1) => {
    const newMonth = calendarMonthAt(calendarMonthIndex(addMonths(month, count)))
    setFocusedDay(newMonth > today ? today : newMonth)
    goTo(calendarMonthIndex(newMonth))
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
            onClick={() => moveByMonths(-1)}
          >
            <ChevronLeft />
          </Button>
          <Button
            variant="ghost"
            size="icon"
            aria-label="Next month"
            title="Next month"
            onClick={() => moveByMonths(1)}
          >
            <ChevronRight />
          </Button>
        </div>
      </header>
      {entries.isError && <LoadError what="entries" onRetry={() => void entries.refetch()} />}
      {chats.isError && <LoadError what="chats" onRetry={() => void chats.refetch()} />}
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
        {months.map((renderedIndex) => (
          <CalendarMonth
            // `today` is midnight in the user's time zone, so this key changes with the time zone. A new key makes
            // React create the month again, with dates for the new time zone.
            key={`${renderedIndex} ${today.getTime()}`}
            monthIndex={renderedIndex}
            today={today}
            weekStartsOn={weekStartsOn}
            days={days}
            chatCounts={chatCounts}
            isCurrent={renderedIndex === monthIndex}
            isBusy={renderedIndex === monthIndex && (entries.isPending || chats.isPending)}
            showsImages={renderedIndex === deferredIndex || renderedIndex === settledMonth}
            imageRevision={imageRevision}
            tabStopDay={renderedIndex === monthIndex ? toDayKey(tabStopDay) : undefined}
            onOpen={onOpenDate}
            onFocus={setFocusedDay}
            onKeyDown={moveFocus}
          />
        ))}
      </div>
    </main>
  )
}

function LoadError({ what, onRetry }: { what: string; onRetry: () => void }) {
  return (
    <div
      role="alert"
      className="mx-2.5 mb-3 flex items-center gap-2 rounded-control bg-danger-wash px-3 py-1.5 text-ui"
    >
      <span className="flex-1">Couldn’t load {what}.</span>
      <Button variant="ghost" size="sm" onClick={onRetry}>
        Retry
      </Button>
    </div>
  )
}

function getDayAfterKeyPress(key: string, day: Date, weekStartsOn: WeekStart): Date | undefined {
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
