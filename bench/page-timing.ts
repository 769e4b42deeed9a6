import type { Page } from 'playwright-core'

/**
 * The source code of a function that runs in the page. It waits until the browser has drawn the next frame, and then
 * returns the time. The browser first calls the callbacks of `requestAnimationFrame`, then draws the frame, and handles
 * messages only after that.
 */
export const WAIT_FOR_DRAWN_FRAME = `() => new Promise((resolve) => {
  requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => resolve(performance.now())
    port2.postMessage(null)
  })
})`

/** Returns a function that reads how much processor time the page has used so far, in milliseconds. */
export async function createProcessorTimer(page: Page): Promise<() => Promise<number>> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    const seconds = metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0
    return seconds * 1000
  }
}
