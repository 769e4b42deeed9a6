import { onTestFinished, vi } from 'vitest'

/** What the clock of this machine shows until the test ends. The window hears of it as when somebody comes back to it. */
export function setClock(time: string, timeZone: string): void {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(time) })
  vi.stubEnv('TZ', timeZone)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
  })
  window.dispatchEvent(new Event('focus'))
}
