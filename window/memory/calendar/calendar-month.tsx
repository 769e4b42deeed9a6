import { format, isSameMonth } from 'date-fns'
import { type KeyboardEvent, memo, useMemo } from 'react'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { CalendarDay } from './calendar-day.tsx'
import { calendarGridDays, calendarMonthAt, type WeekStart } from './months.ts'
import type { CalendarDays } from './use-calendar-days.ts'

interface CalendarMonthProps {
  index: number
  today: Date
  weekStartsOn: WeekStart
  days: CalendarDays
  chatCounts: ReadonlyMap<DayKey, number>
  isCurrent: boolean
  isBusy: boolean
  showsPhotos: boolean
  photoRevision: number
  /** The one day that the Tab key reaches, in the month in view. */
  rovingDay: DayKey | undefined
  onOpen: (day: Date) => void
  onFocus: (day: Date) => void
  onKeyDown: (event: KeyboardEvent, day: Date) => void
}

/** Drawn again only when it has changed itself: five of them, with all their days, would take longer than a frame. */
export const CalendarMonth = memo(function CalendarMonth(props: CalendarMonthProps) {
  const { index, weekStartsOn, days, chatCounts, isCurrent, isBusy, showsPhotos, rovingDay, ...rest } = props
  const month = useMemo(() => calendarMonthAt(index), [index])
  const weeks = useMemo(() => weeksOf(calendarGridDays(month, weekStartsOn)), [month, weekStartsOn])
  return (
    // biome-ignore lint/a11y/useSemanticElements: a table could not stretch its rows to the height of the page.
    <div
      role="grid"
      aria-label={format(month, 'MMMM yyyy')}
      aria-hidden={!isCurrent}
      aria-busy={isBusy}
      data-calendar-month={format(month, 'yyyy-MM')}
      className="absolute inset-x-0 grid h-full grid-cols-7 pt-1 contain-strict"
      style={{ top: `${index * 100}%`, gridTemplateRows: `repeat(${weeks.length}, minmax(0, 1fr))` }}
    >
      {weeks.map((week) => (
        // biome-ignore lint/a11y/useSemanticElements: as above.
        // biome-ignore lint/a11y/useFocusableInteractive: the buttons of its days are.
        <div key={String(week[0])} role="row" className="contents">
          {week.map((day) => {
            const key = toDayKey(day)
            const data = days[key]
            return (
              <CalendarDay
                key={key}
                day={day}
                isInMonth={isSameMonth(day, month)}
                data={data}
                chatCount={chatCounts.get(key) ?? 0}
                showsPhotos={showsPhotos && data !== undefined && data.photos.length > 0}
                isRoving={key === rovingDay}
                {...rest}
              />
            )
          })}
        </div>
      ))}
    </div>
  )
})

/** A screen reader goes through a grid by its rows. */
const weeksOf = (days: Date[]) =>
  Array.from({ length: Math.ceil(days.length / 7) }, (_, week) => days.slice(week * 7, week * 7 + 7))
