import { useNavigate } from '@tanstack/react-router'
import { useCallback, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { useSettings } from '../../data/settings.ts'
import { useAppStore } from '../../state/app-store.ts'
import { useToday } from '../../state/clock.ts'
import { JournalCalendar } from './journal-calendar.tsx'
import { calendarMonthIndex } from './months.ts'

/**
 * The calendar page. It opens with the month that was shown last. The current month is stored as null, so that after
 * the end of the month, the page opens with the new month and not with the old one.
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
