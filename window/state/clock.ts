import { startOfDay } from 'date-fns'
import { useMemo, useSyncExternalStore } from 'react'

const MINUTE = 60_000

/** What is read from the clock, and again as the time goes on or a traveller's zone changes. */
export function useClock<Reading extends string | number>(read: (now: Date) => Reading): Reading {
  return useSyncExternalStore(onTick, () => read(new Date()))
}

/** When today began. */
export function useToday(): Date {
  const start = useClock((now) => startOfDay(now).getTime())
  return useMemo(() => new Date(start), [start])
}

/** Each minute, and when somebody comes back to the window, whose timers may have slept. */
function onTick(listener: () => void): () => void {
  const timer = setInterval(listener, MINUTE)
  window.addEventListener('focus', listener)
  return () => {
    clearInterval(timer)
    window.removeEventListener('focus', listener)
  }
}
