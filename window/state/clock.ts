import { startOfDay } from 'date-fns'
import { useMemo, useSyncExternalStore } from 'react'

const MINUTE_MS = 60_000

/**
 * Returns a value that is calculated from the current time. The component renders again when the value changes, for
 * example at midnight or in another time zone.
 */
export function useTimeDependentValue<Value extends string | number>(calculate: (now: Date) => Value): Value {
  return useSyncExternalStore(subscribeToClock, () => calculate(new Date()))
}

/** Returns the beginning of the current day. The component renders again when a new day begins. */
export function useToday(): Date {
  const startTime = useTimeDependentValue((now) => startOfDay(now).getTime())
  return useMemo(() => new Date(startTime), [startTime])
}

/** Calls the listener every minute, and when the user returns to the window, because timers may have been paused. */
function subscribeToClock(listener: () => void): () => void {
  const timer = setInterval(listener, MINUTE_MS)
  window.addEventListener('focus', listener)
  return () => {
    clearInterval(timer)
    window.removeEventListener('focus', listener)
  }
}
