import { useNavigate } from '@tanstack/react-router'
import { isSameDay, startOfDay, startOfMonth } from 'date-fns'
import { useCallback, useEffect, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import { useSettings } from '../../data/settings.ts'
import { useAppStore } from '../../state/app-store.ts'
import { JournalCalendar } from './journal-calendar.tsx'

/** Begins with the month that was seen last. */
export function JournalCalendarPage() {
  const today = useToday()
  const [initialMonth] = useState(() => useAppStore.getState().journalCalendarMonth ?? startOfMonth(today))
  const { settings } = useSettings()
  const navigate = useNavigate()
  const { setJournalCalendarMonth, setSelectedJournalDate } = useAppStore.getState()

  const openDay = useCallback(
    (day: Date) => {
      setSelectedJournalDate(day)
      void navigate({ to: '/journal', search: { date: toDayKey(day) } })
    },
    [navigate, setSelectedJournalDate],
  )
  return (
    <JournalCalendar
      initialMonth={initialMonth}
      today={today}
      weekStartsOn={settings?.first_day_of_week === 'monday' ? 1 : 0}
      onMonthChange={setJournalCalendarMonth}
      onOpenDate={openDay}
    />
  )
}

const MINUTE = 60_000

/** Moves on at midnight, or when someone comes back to the window after it. */
function useToday(): Date {
  const [today, setToday] = useState(() => startOfDay(new Date()))
  useEffect(() => {
    const check = () => setToday((last) => (isSameDay(last, new Date()) ? last : startOfDay(new Date())))
    const timer = setInterval(check, MINUTE)
    window.addEventListener('focus', check)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', check)
    }
  }, [])
  return today
}
