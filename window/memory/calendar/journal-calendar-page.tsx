import { useNavigate } from '@tanstack/react-router'
import { useCallback, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { useSettings } from '../../data/settings.ts'
import { useAppStore } from '../../state/app-store.ts'
import { useToday } from '../../state/clock.ts'
import { JournalCalendar } from './journal-calendar.tsx'
import { calendarMonthIndex } from './months.ts'

/**
 * The page with the calendar. It opens with the month that was shown last. If that was the current month, null is
 * stored instead, so that the page opens with the next month as soon as that month has begun.
 */
export function JournalCalendarPage() {
  const today = useToday()
  const thisMonth = calendarMonthIndex(today)
  const [initialMonth] = useState(() => useAppStore.getState().journalCalendarMonth ?? thisMonth)
  const { settings } = useSettings()
  const navigate = useNavigate()
  const { setJournalCalendarMonth, setSelectedJournalDate } = useAppStore.getState()

  const openDay = useCallback(
    (day: Date) => {
      const date = toDayKey(day)
      setSelectedJournalDate(date)
      void navigate({ to: '/journal', search: { date } })
    },
    [navigate, setSelectedJournalDate],
  )
  return (
    <JournalCalendar
      initialMonth={initialMonth}
      today={today}
      weekStartsOn={settings?.first_day_of_week === 'monday' ? 1 : 0}
      onMonthChange={(month) => setJournalCalendarMonth(month === thisMonth ? null : month)}
      onOpenDate={openDay}
    />
  )
}
