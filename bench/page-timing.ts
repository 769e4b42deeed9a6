/** Helps to measure times in a page of the browser. */

import type { Page } from 'playwright-core'

/**
 * JavaScript code of a function for the page. It waits until the next frame has been drawn, and returns the time then.
 * The browser draws a frame after the callbacks of `requestAnimationFrame`, and handles messages only after that.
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
