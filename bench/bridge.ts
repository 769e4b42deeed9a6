import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { Page } from 'playwright-core'
import { startTestShell } from '#shell/test-shell.ts'
import { type Measurement, median } from './measurement.ts'

const MIB = 1024 * 1024
const IMAGE = new Uint8Array(5 * MIB).fill(200)

/** Measures how long messages between the page and the main process take, as seen by the page. */
export async function measureBridge(): Promise<Measurement[]> {
  const { openWindow, closeShell } = startTestShell(
    { '/': '<title>Bench</title>' },
    { handleRequest: (_window, channel, args) => handleTestRequest(channel, args) },
  )
  try {
    const { page } = await openWindow()
    const roundTrip = await timeInPage(page, "const text = 'x'.repeat(1024)", "ipc.request('echo', text)", 1000)
    await timeInPage(page, '', "ipc.request('image')", 3) // not counted: the first runs are slower
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const toPage = await timeInPage(page, '', "ipc.request('image')", 9)
    const createBytes = `const bytes = new Uint8Array(${25 * MIB}).fill(200)`
    const toMainProcess = await timeInPage(page, createBytes, "ipc.request('take', bytes)", 5)
    delay.disable()
    return [
      { what: '1 KB to the main process and back', ms: roundTrip, budget: 1 },
      { what: 'image of 5 MiB to the page', ms: toPage, budget: 150 },
      { what: 'image of 25 MiB to the main process', ms: toMainProcess, budget: 500 },
      { what: '  longest block of the main process', ms: delay.max / 1e6, budget: 50 },
    ]
  } finally {
    await closeShell()
  }
}

/** Runs in the main process, and responds to the requests that the page sends. */
function handleTestRequest(channel: string, args: unknown[]): unknown {
  if (channel === 'image') return IMAGE
  return channel === 'echo' ? args[0] : null
}

/** Runs JavaScript code in the page several times, and returns the median time. The preparation isn't measured. */
async function timeInPage(page: Page, preparation: string, action: string, runs: number): Promise<number> {
  const times = await page.evaluate<number[]>(`(async () => {
    ${preparation}
    const times = []
    for (let run = 0; run < ${runs}; run++) {
      const start = performance.now()
      await ${action}
      times.push(performance.now() - start)
    }
    return times
  })()`)
  return median(times)
}
