import { format, isSameMonth } from 'date-fns'
import { type KeyboardEvent, memo, useMemo } from 'react'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { CalendarDay } from './calendar-day.tsx'
import { calendarGridDays, calendarMonthAt, type WeekStart } from './months.ts'
import type { CalendarDays } from './use-calendar-days.ts'

interface CalendarMonthProps {
  monthIndex: number
  today: Date
  weekStartsOn: WeekStart
  days: CalendarDays
  chatCounts: ReadonlyMap<DayKey, number>
  isCurrent: boolean
  isBusy: boolean
  showsImages: boolean
  imageRevision: number
  /** The only day that the Tab key reaches. Undefined for months that are out of view. */
  tabStopDay: DayKey | undefined
  onOpen: (day: Date) => void
  onFocus: (day: Date) => void
  onKeyDown: (event: KeyboardEvent, day: Date) => void
}

/**
 * A month of the calendar. It is memoized, because rendering five months with all their days takes longer than a frame.
 */
export const CalendarMonth = memo(function CalendarMonth(props: CalendarMonthProps) {
  const { monthIndex, weekStartsOn, days, chatCounts, isCurrent, isBusy, showsImages, tabStopDay, ...dayProps } = props
  const month = useMemo(() => calendarMonthAt(monthIndex), [monthIndex])
  const weeks = useMemo(() => splitIntoWeeks(calendarGridDays(month, weekStartsOn)), [month, weekStartsOn])
  return (
    // biome-ignore lint/a11y/useSemanticElements: a table can't stretch its rows to the height of the page.
    <div
      role="grid"
      aria-label={format(month, 'MMMM yyyy')}
      aria-hidden={!isCurrent}
      aria-busy={isBusy}
      data-calendar-month={format(month, 'yyyy-MM')}
      className="absolute inset-x-0 grid h-full grid-cols-7 pt-1 contain-strict"
      style={{ top: `${monthIndex * 100}%`, gridTemplateRows: `repeat(${weeks.length}, minmax(0, 1fr))` }}
    >
      {weeks.map((week) => (
        // biome-ignore lint/a11y/useSemanticElements: a table can't stretch its rows to the height of the page.
        // biome-ignore lint/a11y/useFocusableInteractive: the buttons of its days can get the focus.
        <div key={String(week[0])} role="row" className="contents">
          {week.map((day) => {
            const dayKey = toDayKey(day)
            const data = days[dayKey]
            return (
              <CalendarDay
                key={dayKey}
                day={day}
                isInMonth={isSameMonth(day, month)}
                data={data}
                chatCount={chatCounts.get(dayKey) ?? 0}
                showsImages={showsImages && data !== undefined && data.images.length > 0}
                isTabStop={dayKey === tabStopDay}
                {...dayProps}
              />
            )
          })}
        </div>
      ))}
    </div>
  )
})

/** Splits the days into weeks, because screen readers read a grid row by row. */
const splitIntoWeeks = (days: Date[]) =>
  Array.from({ length: Math.ceil(days.length / 7) }, (_, week) => days.slice(week * 7, week * 7 + 7))
