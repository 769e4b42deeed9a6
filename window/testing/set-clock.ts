import { onTestFinished, vi } from 'vitest'

/**
 * Sets the time and time zone until the test ends. The "focus" event makes the page read the new time, just as it does
 * when the user returns to the window.
 */
export function setClock(time: string, timeZone: string): void {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(time) })
  vi.stubEnv('TZ', timeZone)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
  })
  window.dispatchEvent(new Event('focus'))
}
